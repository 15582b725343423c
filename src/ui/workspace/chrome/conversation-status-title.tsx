import { useLayoutEffect, useRef, useState } from 'react'
import type { ConnectionState } from '#ui/state/conversation/types.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { VisuallyHidden } from '#ui/base/kit/text.tsx'
import { WrittenText } from '#ui/base/kit/written-text.tsx'

export interface ConversationStatusTitleProps {
  name: string
  /** Older messages are being read. */
  loading: boolean
  connection: ConnectionState | null
  stale: boolean
}

const statusTexts = ['Loading…', 'Can’t sync', 'Connecting…', 'Reconnecting…']

/** Which text stands in the title: 0 is the name. */
function statusIndex({ loading, connection, stale }: Omit<ConversationStatusTitleProps, 'name'>): number {
  if (connection === 'reconnecting') return 4
  if (connection === 'connecting') return 3
  if (stale) return 2
  return loading ? 1 : 0
}

/** The agent's name, which makes way for what is going on with its conversation. */
export function ConversationStatusTitle({ name, ...state }: ConversationStatusTitleProps) {
  const texts = [name, ...statusTexts]
  const shown = statusIndex(state)
  const shownText = useRef<HTMLSpanElement>(null)
  const [width, setWidth] = useState<number | null>(null)

  useLayoutEffect(() => {
    const measure = () => setWidth(Math.ceil(shownText.current?.getBoundingClientRect().width ?? 0))
    // It tells once the text is laid out; to measure here would cost the page a layout of its own.
    const observer = new ResizeObserver(measure)
    if (shownText.current?.parentElement) observer.observe(shownText.current.parentElement)
    // Until the font has come, the text is measured in another one.
    if (document.fonts.status === 'loading') void document.fonts.ready.then(measure)
    return () => observer.disconnect()
  }, [shown, name])

  return (
    <span
      style={{ width: width ?? 'fit-content' }}
      className="relative block h-5 max-w-full min-w-0 overflow-hidden transition-[width] duration-move ease-ui-out motion-reduce:transition-none"
    >
      {/* The heading has told the name already, and the line below tells the rest. */}
      {texts.map((text, index) => (
        <WrittenText
          key={index}
          aria-hidden
          className={mergeClassNames(
            // The shown one gives the width until it is known.
            index === shown ? 'relative' : 'absolute inset-x-0 top-0',
            'block text-start transition-[translate,opacity] duration-move ease-ui-out motion-reduce:transition-none',
            index > 0 && 'text-fg-muted',
            index < shown && '-translate-y-full opacity-0',
            index > shown && 'translate-y-full opacity-0',
          )}
        >
          <span ref={index === shown ? shownText : undefined}>{text}</span>
        </WrittenText>
      ))}
      <VisuallyHidden role="status">{shown >= 2 ? texts[shown] : ''}</VisuallyHidden>
    </span>
  )
}
