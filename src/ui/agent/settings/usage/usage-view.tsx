import { type ReactNode, useEffect, useState } from 'react'
import { errorText, isAccessLost } from '#shared/api-error.ts'
import { counted, formatCount } from '#ui/base/common/counted.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import { Callout } from '#ui/base/kit/callout.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Select } from '#ui/base/kit/select.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { RunUsage, UsageWindow } from '#ui/state/api/run-usage.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { formatCost, formatDay, formatShare, formatTokens } from './figures.ts'

const refreshMs = 60_000

const windows = [
  { value: '7d', label: '7 days' },
  { value: '30d', label: '30 days' },
] as const satisfies readonly { value: UsageWindow; label: string }[]

/** How much the agent ran, and what it cost. */
export function AgentUsage() {
  const [window, setWindow] = useState<UsageWindow>('30d')
  const { usage, error } = useRunUsage(window)
  return (
    <div className="flex flex-col gap-5 px-2 pt-2">
      <div className="flex items-center justify-between gap-3">
        <Text as="h2" weight="medium">
          Usage
        </Text>
        <Select size="sm" aria-label="Period" options={windows} value={window} onValueChange={setWindow} />
      </div>
      {error && <Callout tone="danger" description={error} />}
      {!usage && !error && <Skeleton className="h-60" aria-label="Loading usage" />}
      {usage && <Figures usage={usage} />}
    </div>
  )
}

/** Read anew every minute. Until another period is there, the last one stays. */
function useRunUsage(window: UsageWindow) {
  const { api, call } = usePanelAgent()
  const [usage, setUsage] = useState<RunUsage | null>(null)
  const [error, setError] = useState<string | null>(null)
  useEffect(
    () =>
      pollWhileVisible(async (signal) => {
        try {
          const answer = await api.conversations.runUsage({ ...call, window, signal })
          if (signal.aborted) return
          setUsage(answer)
          setError(null)
        } catch (failure) {
          if (signal.aborted) return
          // The figures of another period would pass for those of this one.
          setUsage((shown) => (shown?.window === window && !isAccessLost(failure) ? shown : null))
          setError(errorText(failure, 'Usage could not be loaded.'))
        }
      }, refreshMs),
    [api, call, window],
  )
  return { usage, error }
}

function Figures({ usage: { totals, daily, by_scope, models } }: { usage: RunUsage }) {
  const failedShare = totals.runs === 0 ? 0 : totals.failed_runs / totals.runs
  const tokensIn = totals.input_tokens + totals.cache_read_input_tokens + totals.cache_creation_input_tokens
  return (
    <>
      <dl className="m-0 grid grid-cols-2 gap-2">
        <Card title="Runs" note={counted(totals.tool_calls, 'tool call')}>
          {formatCount(totals.runs)}
        </Card>
        <Card title="Failed" note={counted(totals.failed_runs, 'run')} isBad={failedShare >= 0.1}>
          {formatShare(totals.failed_runs, totals.runs)}
        </Card>
        <Card title="Cost" note="At list prices">
          {formatCost(totals.estimated_cost_usd, totals.cost_complete)}
        </Card>
        <Card title="Tokens in" note={`${formatTokens(totals.output_tokens)} out`}>
          {formatTokens(tokensIn)}
        </Card>
      </dl>
      <Section title="Runs per day">
        <DailyRuns days={daily} />
      </Section>
      <Section title="Where it ran">
        <Bars
          empty="Nothing ran"
          rows={by_scope.map(({ scope, runs, failed_runs, estimated_cost_usd, cost_complete }) => ({
            key: scope,
            label: scopeNames[scope] ?? scope,
            value: runs,
            note: (
              <>
                {counted(runs, 'run')}
                {failed_runs > 0 && <span className="text-tone-danger"> · {formatCount(failed_runs)} failed</span>}
                {` · ${formatCost(estimated_cost_usd, cost_complete)}`}
              </>
            ),
          }))}
        />
      </Section>
      <Section title="Models">
        <Bars
          empty="No model calls"
          mono
          rows={models.map(({ model, provider, model_calls, estimated_cost_usd, cost_complete }, index) => ({
            key: `${index} ${model ?? provider}`,
            label: model ?? provider ?? 'Unknown model',
            value: model_calls,
            note: `${counted(model_calls, 'call')} · ${formatCost(estimated_cost_usd, cost_complete)}`,
          }))}
        />
      </Section>
    </>
  )
}

const scopeNames: Readonly<Record<string, string>> = {
  main: 'Main conversation',
  thread: 'Threads',
  subagent: 'Subagents',
  background: 'Background work',
}

interface CardProps {
  title: string
  note: string
  isBad?: boolean
  children: ReactNode
}

const Card = ({ title, note, isBad = false, children }: CardProps) => (
  <div className="rounded-lg border border-line px-3 py-2.5">
    <dt className="text-ui-sm text-fg-muted">{title}</dt>
    <dd className="m-0">
      <Text as="p" size="title" weight="medium" tabular tone={isBad ? 'danger' : 'default'}>
        {children}
      </Text>
      <Text as="p" size="sm" tone="subtle">
        {note}
      </Text>
    </dd>
  </div>
)

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-label={title} className="flex flex-col gap-2">
    <Text as="h3" size="sm" tone="subtle">
      {title}
    </Text>
    {children}
  </section>
)

function DailyRuns({ days }: { days: RunUsage['daily'] }) {
  if (days.every(({ runs }) => runs === 0)) return <Text tone="muted">No runs in this period</Text>
  const most = Math.max(1, ...days.map(({ runs }) => runs))
  return (
    <div>
      <ul className="m-0 flex h-24 list-none items-end gap-0.5 p-0">
        {days.map(({ date, runs, failed_runs, estimated_cost_usd }) => {
          const failed = failed_runs > 0 ? `, ${formatCount(failed_runs)} failed` : ''
          const label = `${formatDay(date)}: ${counted(runs, 'run')}${failed}, ${formatCost(estimated_cost_usd)}`
          return (
            <li key={date} aria-label={label} title={label} className="flex h-full min-w-0 flex-1 flex-col justify-end">
              {runs === 0 ? (
                <span className="h-px bg-line-strong" />
              ) : (
                <span
                  style={{ height: `${(runs / most) * 100}%` }}
                  className="flex min-h-0.5 flex-col overflow-hidden rounded-ui-xs bg-fg-muted"
                >
                  <span style={{ height: `${(failed_runs / runs) * 100}%` }} className="bg-tone-danger" />
                </span>
              )}
            </li>
          )
        })}
      </ul>
      <div className="flex items-center gap-3 pt-1.5 text-ui-sm text-fg-subtle">
        <span>{formatDay(days[0]!.date)}</span>
        <span className="flex flex-1 items-center justify-center gap-3">
          <Legend className="bg-fg-muted">Runs</Legend>
          <Legend className="bg-tone-danger">Failed</Legend>
        </span>
        <span>{formatDay(days.at(-1)!.date)}</span>
      </div>
    </div>
  )
}

const Legend = ({ className, children }: { className: string; children: string }) => (
  <span className="flex items-center gap-1.5">
    <span aria-hidden className={mergeClassNames('size-2 rounded-ui-xs', className)} />
    {children}
  </span>
)

interface BarRow {
  readonly key: string
  readonly label: string
  readonly value: number
  readonly note: ReactNode
}

function Bars({ rows, empty, mono = false }: { rows: readonly BarRow[]; empty: string; mono?: boolean }) {
  const most = Math.max(0, ...rows.map(({ value }) => value))
  if (most === 0) return <Text tone="muted">{empty}</Text>
  return (
    <ul className="m-0 flex list-none flex-col gap-2.5 p-0">
      {rows.map(({ key, label, value, note }) => (
        <li key={key} className="flex flex-col gap-1">
          <div className="flex items-baseline gap-3">
            <Text mono={mono} truncate title={label} className={mergeClassNames('flex-1', mono && 'text-ui-compact')}>
              {label}
            </Text>
            <Text size="sm" tone="muted" tabular className="shrink-0">
              {note}
            </Text>
          </div>
          <span className="h-1 overflow-hidden rounded-full bg-surface-sunken">
            <span style={{ width: `${(value / most) * 100}%` }} className="block h-full rounded-full bg-fg-muted" />
          </span>
        </li>
      ))}
    </ul>
  )
}
