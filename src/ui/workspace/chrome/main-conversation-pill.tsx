import type { ReactNode } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'

export interface MainConversationPillProps {
  name: string
  /** Given in a thread: leads back to the main conversation. */
  onOpenMain?: (() => void) | undefined
  /** The agent's avatar and the title. */
  children: ReactNode
}

const look = 'h-8 max-w-full min-w-0 gap-2 rounded-full bg-bg ps-1.5 pe-3 text-ui-md font-medium shadow-popover-faint'

/** Says whose conversation this is. */
export function MainConversationPill({ name, onOpenMain, children }: MainConversationPillProps) {
  if (!onOpenMain) {
    return (
      <div title={name} className={mergeClassNames('flex items-center', look)}>
        {children}
      </div>
    )
  }
  return (
    <Button
      variant="floating"
      title={name}
      aria-label={`Open main conversation for ${name}`}
      onClick={onOpenMain}
      className={look}
    >
      {children}
    </Button>
  )
}
