import type { ReactNode } from 'react'
import { formatTimeFromNow } from '#ui/base/common/times.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { WorkflowTotals } from '#ui/state/api/workflow-records.ts'
import { costText } from '../texts/numbers.ts'

export interface RunTotalsBlockProps {
  totals: WorkflowTotals | undefined
  days: number
  now: number
}

/** What a workflow did lately, in four numbers. */
export function RunTotalsBlock({ totals, days, now }: RunTotalsBlockProps) {
  return (
    <section aria-label={`Runs in the last ${days} days`} className="@container">
      <Text as="h3" size="sm" tone="subtle">
        Last {days} days
      </Text>
      {totals ? (
        <dl className="m-0 mt-1 grid grid-cols-2 gap-x-3 gap-y-2 @xs:grid-cols-[0.7fr_0.7fr_0.9fr_1.3fr]">
          <Cell title="Runs">{totals.runs}</Cell>
          <Cell title="Failed" isBad={totals.failed > 0}>
            {totals.failed}
          </Cell>
          <Cell title="Cost">{costText(totals)}</Cell>
          <Cell title="Last run">{formatTimeFromNow(totals.last_run_at, now) ?? '–'}</Cell>
        </dl>
      ) : (
        <Text as="p" tone="muted" className="mt-1 text-ui-compact">
          No runs in the last {days} days.
        </Text>
      )}
    </section>
  )
}

const Cell = ({ title, isBad = false, children }: { title: string; isBad?: boolean; children: ReactNode }) => (
  <div className="min-w-0">
    <dt className="text-ui-sm text-fg-muted">{title}</dt>
    <dd className={mergeClassNames('m-0 font-medium tabular-nums', isBad && 'text-tone-danger')}>{children}</dd>
  </div>
)
