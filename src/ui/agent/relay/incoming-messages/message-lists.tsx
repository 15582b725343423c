import { type ReactNode, useId } from 'react'
import { formatClock } from '#ui/base/common/times.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Surface } from '#ui/base/kit/surface.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { FinalReply, RecentDeliveryDecision, ThreadDeliveryPolicy } from '#ui/state/api/device-records.ts'

function Group({ title, label, children }: { title: string; label?: string; children: ReactNode }) {
  const headingId = useId()
  return (
    <section {...(label ? { 'aria-label': label } : { 'aria-labelledby': headingId })} className="flex flex-col gap-2">
      <Text as="h3" id={headingId} weight="semibold">
        {title}
      </Text>
      {children}
    </section>
  )
}

export interface HeldMessagesProps {
  policy: ThreadDeliveryPolicy
  /** Whoever approves must know under which preferences. */
  isUnsaved: boolean
  isBusy: boolean
  disabled: boolean
  onDecide: (id: string, decision: 'approve' | 'dismiss') => void
  onLoadMore: () => void
}

export function HeldMessages({ policy, isUnsaved, isBusy, disabled, onDecide, onLoadMore }: HeldMessagesProps) {
  const isBlocked = disabled || isUnsaved
  const listId = useId()
  return (
    <Group title="Held messages">
      {isUnsaved && (
        <Text as="p" tone="muted">
          Save preferences before reviewing held messages.
        </Text>
      )}
      {policy.held.length === 0 && (
        <Text as="p" tone="muted">
          No messages awaiting approval.
        </Text>
      )}
      {policy.held.map(({ id, sender, text }, place) => (
        <Surface as="article" key={id} tone="card" radius="xl" className="flex flex-col gap-2 p-3">
          <div id={`${listId}-${place}`} className="contents">
            <Text as="p" tone="muted" breakWords>
              From{' '}
              <Text weight="medium" breakWords>
                {sender || 'Unknown sender'}
              </Text>
            </Text>
            <p className="leading-copy wrap-anywhere whitespace-pre-wrap">
              {text ?? 'Read the original message in Relay before approving.'}
            </p>
          </div>
          <div className="flex flex-wrap justify-end gap-2">
            <Button
              variant="ghost"
              size="compact"
              disabled={isBlocked}
              focusableWhenDisabled
              aria-describedby={`${listId}-${place}`}
              onClick={() => onDecide(id, 'dismiss')}
            >
              Dismiss message
            </Button>
            <Button
              variant="primary"
              size="compact"
              disabled={isBlocked}
              focusableWhenDisabled
              aria-describedby={`${listId}-${place}`}
              onClick={() => onDecide(id, 'approve')}
            >
              Approve message
            </Button>
          </div>
        </Surface>
      ))}
      {policy.next_cursor && (
        <Button
          variant="quiet"
          size="compact"
          className="self-start"
          disabled={isBusy}
          focusableWhenDisabled
          onClick={onLoadMore}
        >
          More held messages
        </Button>
      )}
    </Group>
  )
}

const finalReplyStateLabels: Readonly<Record<string, string>> = {
  waiting: 'Waiting for final answer',
  pending: 'Queued',
  running: 'Sending',
  completed: 'Sent',
  uncertain: 'Delivery unconfirmed',
  not_sent: 'Not sent',
}

export function FinalReplies({ replies }: { replies: readonly FinalReply[] }) {
  if (replies.length === 0) return null
  return (
    <Group title="Final-answer replies">
      <ul className="flex flex-col gap-1.5">
        {replies.map(({ delivery_id: id, state, kind, created_at: createdAt }) => (
          <li key={id}>
            <Text as="p">{Object.hasOwn(finalReplyStateLabels, state) ? finalReplyStateLabels[state] : state}</Text>
            <Text as="p" size="sm" tone="muted">
              {[kind === 'native' ? 'Native reply' : 'Automatic final answer', formatClock(createdAt)]
                .filter(Boolean)
                .join(' · ')}
            </Text>
          </li>
        ))}
      </ul>
    </Group>
  )
}

export function Decisions({ decisions }: { decisions: readonly RecentDeliveryDecision[] }) {
  if (decisions.length === 0) return null
  return (
    <Group title="Recent decisions" label="Recent delivery decisions">
      <ul className="flex flex-col gap-1.5">
        {decisions.map(({ id, consent_decision: decision }) => (
          <li key={id}>
            <Text as="p">{decision === 'approved' ? 'Approved' : 'Dismissed'}</Text>
            <Text as="p" size="sm" tone="muted" mono breakWords>
              {id}
            </Text>
          </li>
        ))}
      </ul>
    </Group>
  )
}
