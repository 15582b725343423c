import { useId } from 'react'
import { useMinuteClock } from '#ui/base/common/minute-clock.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { WorkflowRun } from '#ui/state/api/workflow-records.ts'
import type { WorkflowAccess } from './run-store.ts'
import { WorkflowRunDetails } from './run-details.tsx'

export interface WorkflowRunHistoryProps {
  access: WorkflowAccess
  runs: readonly WorkflowRun[]
  title: string
  /** The run that was started here just now. */
  openRunId: string | null
}

export function WorkflowRunHistory({ access, runs, title, openRunId }: WorkflowRunHistoryProps) {
  const headingId = useId()
  const now = useMinuteClock()
  if (runs.length === 0) return null
  return (
    <section aria-labelledby={headingId}>
      <Text as="h3" id={headingId} size="sm" tone="subtle">
        {title}
      </Text>
      <ul className="m-0 list-none p-0">
        {runs.map((run) => (
          <li key={`${run.id}:${run.id === openRunId}`} className="border-b border-line-faint py-2 last:border-0">
            <WorkflowRunDetails access={access} run={run} now={now} isNew={run.id === openRunId} isAlone />
          </li>
        ))}
      </ul>
    </section>
  )
}
