import { memo, type RefObject, useLayoutEffect, useRef } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { ScrollArea } from '#ui/base/kit/scroll-area.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { AgentMarkdown } from '#ui/conversation/markdown/agent-markdown.tsx'
import type { LocalThreadHistory, LocalThreadMessage } from '#ui/state/api/local-thread-records.ts'

export interface LocalTranscriptProps {
  /** What scrolls. */
  log: RefObject<HTMLDivElement | null>
  history: LocalThreadHistory | null
  /** The name of the coding agent. */
  program: string
  isBusy: boolean
  isLoading: boolean
  onReadOlder: () => void
  onOpenLink: (url: string) => void
}

/** The conversation with a coding agent on a person's computer. */
export function LocalTranscript({
  log,
  history,
  program,
  isBusy,
  isLoading,
  onReadOlder,
  onOpenLink,
}: LocalTranscriptProps) {
  useSteadyPlace(log, history)
  return (
    <ScrollArea
      autoHide
      followEnd
      scrollToEnd="Jump to the end"
      className="flex-1"
      viewportClassName="[overflow-anchor:none]"
      viewportProps={{ ref: log, role: 'log', 'aria-label': `Local ${program} conversation`, tabIndex: 0 }}
      contentClassName="flex min-h-full flex-col justify-end gap-4 px-4 py-3"
    >
      {history?.next_cursor && (
        <Button
          variant="quiet"
          size="compact"
          className="self-center"
          disabled={isBusy}
          focusableWhenDisabled
          onClick={onReadOlder}
        >
          Older messages
        </Button>
      )}
      {isLoading && (
        <Text as="p" role="status" size="sm" tone="muted">
          Reading local thread…
        </Text>
      )}
      {history?.messages.length === 0 && (
        <Text as="p" size="sm" tone="muted">
          No messages in this part of the thread.
        </Text>
      )}
      {history?.messages.map((message) => (
        <Message key={message.id} message={message} program={program} onOpenLink={onOpenLink} />
      ))}
    </ScrollArea>
  )
}

/** Older messages come in above, and what the person reads stays where it is. */
function useSteadyPlace(log: RefObject<HTMLDivElement | null>, history: LocalThreadHistory | null): void {
  const before = useRef({ firstId: '', height: 0 })
  useLayoutEffect(() => {
    if (!log.current || !history) return
    const { firstId, height } = before.current
    const hasGrownAbove = history.messages.findIndex(({ id }) => id === firstId) > 0
    if (hasGrownAbove) log.current.scrollBy({ top: log.current.scrollHeight - height, behavior: 'instant' })
    before.current = { firstId: history.messages[0]?.id ?? '', height: log.current.scrollHeight }
  }, [log, history])
}

function senderOf({ role, relay }: LocalThreadMessage, program: string): string {
  if (relay) return relay.sender_name
  if (role === 'user') return 'You'
  return role === 'assistant' ? program : 'Local thread'
}

const Message = memo(function Message({
  message,
  program,
  onOpenLink,
}: {
  message: LocalThreadMessage
  program: string
  onOpenLink: (url: string) => void
}) {
  const { role, relay, text } = message
  const isOwn = role === 'user' && !relay
  return (
    <article className={mergeClassNames('max-w-[88%] min-w-0', isOwn && 'self-end')}>
      <h3 className={mergeClassNames('text-ui-sm font-medium text-fg-muted', isOwn && 'text-end')}>
        {senderOf(message, program)}
        {relay && (
          <span className="font-normal text-fg-subtle"> Relay{relay.device_name && ` · ${relay.device_name}`}</span>
        )}
      </h3>
      <AgentMarkdown
        text={text}
        isTyped={role === 'user'}
        onOpenLink={onOpenLink}
        className={mergeClassNames('mt-0.5 text-ui-md', isOwn && 'rounded-xl bg-selected px-3 py-1.5')}
      />
    </article>
  )
})
