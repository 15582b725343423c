import { useState } from 'react'
import { formatDateAndClock } from '#ui/base/common/times.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { focusOutlineInside } from '#ui/base/kit/core/states.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { CollapsiblePanel, CollapsibleRoot, HeadlessCollapsibleTrigger as Trigger } from '#ui/base/kit/collapsible.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { checked, type EmailInbox, emailMessage, type InboxMessage } from '#ui/state/api/channel-records.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { LoadFailure } from '../../panel/load-failure.tsx'
import { type Load, useNewestLoad } from './use-newest-load.ts'

export interface AgentInboxProps {
  state: Load<EmailInbox>
  onReload: () => void
}

/** The mail that reached the agent, and the mail that it sent. */
export function AgentInbox({ state, onReload }: AgentInboxProps) {
  const { agent } = usePanelAgent()
  if (state.status === 'failed') return <LoadFailure error={state.message} onRetry={onReload} />
  if (state.status !== 'ready') {
    return (
      <Text as="p" role="status" tone="muted" className="px-2 py-3">
        Loading inbox…
      </Text>
    )
  }
  const { messages, has_more: hasMore } = state.value
  const head = () => {
    if (messages.length === 0) {
      return `No email yet. Mail sent to this address appears here and wakes ${agent.name}, and mail ${agent.name} sends appears here too.`
    }
    const kept = 'Mail is kept for 30 days.'
    return hasMore ? `The ${messages.length} most recent emails. ${kept}` : kept
  }
  return (
    <section aria-label={`${agent.name}’s inbox`} className="pt-2">
      <div className="flex items-start justify-between gap-3 px-2 pb-1">
        <Text as="p" size="sm" tone="muted" className="pt-1.5 text-pretty">
          {head()}
        </Text>
        <Button variant="ghost" size="compact" flush="end" busy={state.isReloading} onClick={onReload}>
          Refresh
        </Button>
      </div>
      {messages.length > 0 && (
        <ul className="divide-y divide-line-soft border-t border-line-soft">
          {messages.map((message) => (
            <InboxMessageRow key={message.id} message={message} />
          ))}
        </ul>
      )}
    </section>
  )
}

const deliveries: Readonly<Record<string, string>> = {
  sending: 'Sending',
  sent: 'Sent',
  delivered: 'Delivered',
  bounced: 'Bounced',
  complained: 'Marked spam',
  rejected: 'Not sent',
}
const failedDeliveries = new Set(['bounced', 'complained', 'rejected'])

function InboxMessageRow({ message }: { message: InboxMessage }) {
  const { api, call } = usePanelAgent()
  const [isOpen, setIsOpen] = useState(false)
  const { state, load } = useNewestLoad(
    async (signal) =>
      checked(emailMessage, await api.integrations.emailMessage({ ...call, messageId: message.id, signal })).text,
    'Could not load this email.',
  )
  const { subject, direction, delivery = 'sending', spam, recipient_tag: tag, preview } = message
  const isOutbound = direction === 'outbound'
  const who = isOutbound ? `To ${message.to.join(', ')}` : message.from
  const toggle = (open: boolean) => {
    setIsOpen(open)
    if (open && (state.status === 'idle' || state.status === 'failed')) load()
  }
  return (
    <CollapsibleRoot open={isOpen} onOpenChange={toggle} render={<li />}>
      <Trigger
        className={mergeClassNames(
          'flex w-full cursor-pointer flex-col gap-0.5 rounded-md px-2 py-2 text-start hover:bg-surface-hover',
          focusOutlineInside,
        )}
      >
        <span className="flex w-full items-center gap-1.5">
          <Text weight="medium" truncate className="flex-1" title={subject}>
            {subject || '(no subject)'}
          </Text>
          {isOutbound && (
            <Badge size="sm" tone={failedDeliveries.has(delivery) ? 'danger' : 'neutral'}>
              {Object.hasOwn(deliveries, delivery) ? deliveries[delivery] : delivery}
            </Badge>
          )}
          {spam && (
            <Badge size="sm" tone="warning">
              Spam
            </Badge>
          )}
          {tag && <Badge size="sm">+{tag}</Badge>}
        </span>
        <Text size="sm" tone="muted" truncate className="w-full">
          {preview ? `${who} — ${preview}` : who}
        </Text>
        <Text size="sm" tone="subtle">
          <time dateTime={message.received_at}>{formatDateAndClock(message.received_at)}</time>
        </Text>
      </Trigger>
      <CollapsiblePanel>
        <div className="px-2 pb-3">
          {state.status === 'ready' ? (
            <pre
              dir="auto"
              tabIndex={0}
              className={mergeClassNames(
                'max-h-80 overflow-y-auto rounded-md bg-surface-sunken p-3 font-mono text-ui-sm whitespace-pre-wrap wrap-anywhere',
                focusOutlineInside,
              )}
            >
              {state.value}
            </pre>
          ) : state.status === 'failed' ? (
            <LoadFailure error={state.message} onRetry={load} />
          ) : (
            <Text as="p" role="status" size="sm" tone="muted">
              Loading email…
            </Text>
          )}
        </div>
      </CollapsiblePanel>
    </CollapsibleRoot>
  )
}
