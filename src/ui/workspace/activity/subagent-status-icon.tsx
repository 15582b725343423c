import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import type { ActivityThread } from './activity-records.ts'

const icons = {
  failed: iconRegistry.CircleAlert,
  cancelled: iconRegistry.XCircle,
  completed: iconRegistry.Check,
} as const

/** How the last run of a thread went, or that it still goes on. */
export function SubagentStatusIcon({ row: { active, status = '' } }: { row: ActivityThread }) {
  const icon = (icons as Partial<Record<string, (typeof icons)['failed']>>)[status] ?? iconRegistry.CircleDashed
  return (
    <span role="img" aria-label={status.replaceAll('_', ' ')} className="grid place-items-center">
      {active ? (
        <DotGridSpinner className="size-icon-sm" />
      ) : (
        <Icon icon={icon} size="sm" tone={status === 'failed' ? 'danger' : 'muted'} />
      )}
    </span>
  )
}
