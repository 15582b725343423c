import { relativeTimeText } from '#ui/base/common/times.ts'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { HeadlessCollapsibleTrigger } from '#ui/base/kit/collapsible.tsx'
import { focusOutlineInside } from '#ui/base/kit/core/states.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { ChevronDown, Workflow } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { WorkflowRun } from '#ui/state/api/workflow-records.ts'
import { formatUsd, runDuration } from '../texts/numbers.ts'
import { eventOriginText, runOriginText } from '../texts/origins.ts'
import { runStatusBadge, runTitle, wakeText } from '../texts/run-texts.ts'

function originOf({ source, started_by }: WorkflowRun): string | null {
  if (source === 'event') return started_by ? `Started by ${eventOriginText(started_by)}` : 'Started by an event'
  return source === 'chat' ? null : runOriginText({ source, started_by: started_by ?? null })
}

/** Opens and closes the details of a run. */
export function WorkflowRunHeader({
  run,
  now,
  hasMark = false,
}: {
  run: WorkflowRun
  now: number
  hasMark?: boolean | undefined
}) {
  const started = relativeTimeText(run.started_at, now)
  const badge = runStatusBadge(run)
  const facts = [
    started?.text,
    runDuration(run.started_at, run.finished_at),
    run.spent_usd > 0 && formatUsd(run.spent_usd),
    wakeText(run, now),
    originOf(run),
  ].filter(Boolean)
  return (
    <HeadlessCollapsibleTrigger
      className={mergeClassNames(
        'group/run flex w-full cursor-pointer items-center gap-2.5 rounded-md text-start',
        focusOutlineInside,
      )}
    >
      {hasMark && <RunMark isAsking={run.can_approve || run.needs_you} />}
      <span className="min-w-0 flex-1">
        <Text weight="medium" breakWords className="block">
          {runTitle(run)}
        </Text>
        <Text size="sm" tone="muted" tabular breakWords className="block" title={started?.title}>
          {facts.join(' · ')}
        </Text>
      </span>
      <Badge size="sm" tone={badge.tone}>
        {badge.label}
      </Badge>
      <Icon
        icon={ChevronDown}
        size="sm"
        tone="muted"
        className="transition-[rotate] duration-move ease-ui-out group-data-panel-open/run:rotate-180 motion-reduce:transition-none"
      />
    </HeadlessCollapsibleTrigger>
  )
}

/** Yellow means that it is the person's turn. */
const RunMark = ({ isAsking }: { isAsking: boolean }) => (
  <span
    className={mergeClassNames(
      'grid size-7 shrink-0 place-items-center rounded-md',
      isAsking
        ? 'bg-brand text-brand-fg dark:bg-brand-subtle dark:text-brand'
        : 'bg-surface-hover dark:bg-surface-pressed',
    )}
  >
    <Icon icon={Workflow} />
  </span>
)
