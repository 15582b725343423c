import { useId } from 'react'
import { lazily } from '#shared/lazily.ts'
import { clockParts, formatClock, timeFormat } from '#ui/base/common/times.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { IconButton } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { RefreshCw, X } from '#ui/base/kit/icons/registry.ts'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Surface } from '#ui/base/kit/surface.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { ConversationUsage, QuotaWindow } from '#ui/state/api/conversation-usage.ts'

type Subscription = NonNullable<ConversationUsage['subscription']>
type Session = NonNullable<ConversationUsage['session']>

const compact = lazily(() => new Intl.NumberFormat(undefined, { notation: 'compact', maximumFractionDigits: 1 }))
const formatCount = (count: number | null) => (count === null ? '—' : compact().format(count))

const formatWeekdayTime = timeFormat({ weekday: 'short', ...clockParts })

export interface ConversationUsagePanelProps {
  data: ConversationUsage | null
  pending: boolean
  error: string | null
  onRefresh: () => void
  onClose: () => void
}

/** What the open conversation used, and what is left of the plan that pays for it. */
export function ConversationUsagePanel({ data, pending, error, onRefresh, onClose }: ConversationUsagePanelProps) {
  const titleId = useId()
  const subscription = data?.subscription
  return (
    <Surface
      as="section"
      aria-labelledby={titleId}
      tone="default"
      elevation="edge"
      bordered={false}
      className="pointer-events-auto flex max-h-[min(32rem,60vh)] w-full flex-col rounded-popup bg-raised"
    >
      <header className="flex items-center gap-2 py-1.5 ps-4 pe-1.5">
        <Text as="h2" id={titleId} weight="medium">
          Usage
        </Text>
        {subscription?.provider_name && (
          <>
            <Text truncate tone="muted">
              {[subscription.provider_name, subscription.plan].filter(Boolean).join(' · ')}
            </Text>
            <Badge tone="success" size="sm">
              sub
            </Badge>
          </>
        )}
        <span className="flex-1" />
        <IconButton icon={RefreshCw} label="Refresh" size="compact" disabled={pending} onClick={onRefresh} />
        <IconButton icon={X} label="Close usage" size="compact" onClick={onClose} />
      </header>
      <div className="flex min-h-0 flex-col gap-4 overflow-y-auto px-4 pt-1 pb-4">
        {error && <Callout tone="danger" description={error} />}
        {!data && pending && (
          <div role="status" aria-label="Loading usage" className="flex flex-col gap-2">
            <Skeleton className="h-12" />
            <Skeleton className="h-20" />
          </div>
        )}
        {subscription && <PlanLimits subscription={subscription} />}
        {data && <SessionUsage session={data.session} />}
      </div>
    </Surface>
  )
}

function limitsNote({ status, windows, updated_at }: Subscription): string {
  if (status === 'not_connected')
    return 'Using platform billing. Connect and apply a subscription in Agent settings to see provider limits.'
  if (status !== 'available')
    return 'Provider limits are unavailable. Refresh to try again, or check your provider’s usage page. Some sign-ins do not include permission to read limits.'
  if (windows.length === 0) return 'This provider did not report any quota windows.'
  const updated = updated_at ? ` Updated ${formatClock(updated_at)}.` : ''
  return `Account limits include usage outside this agent.${updated}`
}

const PlanLimits = ({ subscription }: { subscription: Subscription }) => (
  <div className="flex flex-col gap-3">
    {subscription.windows.map((window) => (
      <Limit key={`${window.group_label} ${window.label}`} window={window} />
    ))}
    <Text as="p" size="sm" tone="muted" className="text-pretty">
      {limitsNote(subscription)}
    </Text>
  </div>
)

function Limit({ window: { label, group_label, used_percent, resets_at } }: { window: QuotaWindow }) {
  const name = [group_label, label].filter(Boolean).join(' · ')
  const used = Math.round(used_percent)
  return (
    <div className="flex flex-col gap-1">
      <div className="flex items-baseline gap-3">
        <Text truncate title={name} className="flex-1">
          {name}
        </Text>
        <Text size="sm" tone="muted" tabular className="shrink-0">
          {resets_at && `Resets ${formatWeekdayTime(resets_at)} · `}
          {used}% used
        </Text>
      </div>
      <span
        role="meter"
        aria-label={name}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={Math.min(used, 100)}
        aria-valuetext={`${used}% used`}
        className="h-1 overflow-hidden rounded-full bg-surface-sunken"
      >
        <span
          style={{ width: `${Math.min(used_percent, 100)}%` }}
          className={mergeClassNames(
            'block h-full rounded-full',
            used_percent >= 100 ? 'bg-tone-danger' : 'bg-fg-muted',
          )}
        />
      </span>
    </div>
  )
}

function SessionUsage({ session }: { session: Session | null }) {
  return (
    <section aria-label="This conversation" className="flex flex-col gap-2.5">
      <Text as="h3" size="sm" tone="subtle">
        This conversation
      </Text>
      {!session || session.status === 'unavailable' ? (
        <Text as="p" tone="muted">
          Conversation usage is not available yet. Refresh after the agent replies.
        </Text>
      ) : (
        <SessionFigures session={session} />
      )}
      <Text as="p" size="sm" tone="muted">
        Token counts describe this conversation. They are not a subscription charge.
      </Text>
    </section>
  )
}

function SessionFigures({ session }: { session: Session }) {
  const figures = [
    ['Input', session.input_tokens],
    ['Output', session.output_tokens],
    ['Cache read', session.cache_read_tokens],
    ['Cache write', session.cache_write_tokens],
  ] as const
  return (
    <>
      {session.partial && (
        <Text as="p" size="sm" tone="warning">
          Partial usage while the session report refreshes. These totals may be incomplete.
        </Text>
      )}
      <dl className="m-0 grid grid-cols-[repeat(auto-fit,minmax(6rem,1fr))] gap-3">
        {figures.map(([name, count]) => (
          <div key={name}>
            <dt className="text-ui-sm text-fg-muted">{name}</dt>
            <dd className="m-0 text-ui-md font-medium tabular-nums">{formatCount(count)}</dd>
          </div>
        ))}
      </dl>
      {session.models.length > 0 && (
        <table aria-label="Token usage by model" className="w-full border-collapse text-ui-sm">
          <thead>
            <tr className="text-fg-muted">
              {['Model', 'Input', 'Output', 'Cache read'].map((name) => (
                <th key={name} scope="col" className="py-1 text-end font-normal first:text-start">
                  {name}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {session.models.map(({ model, input_tokens, output_tokens, cache_read_tokens }, index) => (
              <tr key={`${index} ${model}`} className="border-t border-line-soft">
                <th scope="row" className="max-w-56 py-1 text-start font-normal wrap-anywhere">
                  {model ?? 'Unknown model'}
                </th>
                {[input_tokens, output_tokens, cache_read_tokens].map((count, column) => (
                  <td key={column} className="py-1 text-end tabular-nums">
                    {formatCount(count)}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      )}
    </>
  )
}
