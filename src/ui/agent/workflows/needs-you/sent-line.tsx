import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { Icon, type IconSource } from '#ui/base/kit/icon.tsx'
import { CircleHelp } from '#ui/base/kit/icons/registry.ts'

export interface SentLineProps {
  icon: IconSource
  tone?: 'success' | 'muted'
  children: ReactNode
}

/** Says that something was sent, in the place of the controls that sent it, and takes the focus over from them. */
export function SentLine({ icon, tone, children }: SentLineProps) {
  const line = useRef<HTMLParagraphElement>(null)
  useLayoutEffect(() => {
    if (document.activeElement === document.body) line.current?.focus({ preventScroll: true })
  }, [])
  return (
    <p
      ref={line}
      role="status"
      tabIndex={-1}
      className="m-0 flex items-start gap-2 text-ui-compact wrap-anywhere text-fg outline-none"
    >
      <span className="flex h-[1lh] items-center">
        <Icon icon={icon} size="sm" {...(tone && { tone })} />
      </span>
      <span>{children}</span>
    </p>
  )
}

/** Gives back what the person had begun to write when the question waited no longer, for them to copy. */
export const UnsentAnswer = ({ source, written }: { source: string; written: string }) => (
  <SentLine icon={CircleHelp} tone="muted">
    <b className="font-medium">{source}</b> waits for no answer any more. You had written:{' '}
    <span className="whitespace-pre-wrap">{written}</span>
  </SentLine>
)
