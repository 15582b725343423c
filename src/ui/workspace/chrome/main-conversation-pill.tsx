import type { ReactNode } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { ChevronRight } from '#ui/base/kit/icons/registry.ts'
import { paneElementIds } from './pane-limits.ts'

export interface MainConversationPillProps {
  name: string
  /** Given in a thread: leads back to the main conversation. */
  onOpenMain?: (() => void) | undefined
  /** Given in the main conversation of an agent that has a side panel. */
  sidePanel?: { readonly isOpen: boolean; toggle(): void } | null
  /** The agent's avatar and the title. */
  children: ReactNode
}

const look = 'h-8 max-w-full min-w-0 gap-2 rounded-full bg-bg ps-1.5 pe-3 text-ui-md font-medium shadow-popover-faint'

/** Says whose conversation this is. */
export function MainConversationPill({ name, onOpenMain, sidePanel, children }: MainConversationPillProps) {
  if (!onOpenMain && sidePanel) {
    return (
      <Button
        variant="floating"
        title={name}
        aria-label={`Toggle workspace for ${name}`}
        aria-expanded={sidePanel.isOpen}
        aria-controls={paneElementIds.inspector}
        onClick={sidePanel.toggle}
        className={look}
      >
        {children}
        <Icon icon={ChevronRight} size="sm" tone="muted" />
      </Button>
    )
  }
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
