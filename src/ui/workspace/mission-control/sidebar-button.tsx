import { counted } from '#ui/base/common/counted.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { useAttention, useTriage } from './use-attention.ts'

const buttonId = 'desktop-mission-control-button'

export const focusMissionControlButton = () => document.getElementById(buttonId)?.focus()

export interface MissionControlSidebarButtonProps {
  /** How many agents need the person. */
  count: number
  open: boolean
  disabled: boolean
  onClick: () => void
}

export function MissionControlSidebarButton({ count, open, disabled, onClick }: MissionControlSidebarButtonProps) {
  return (
    <button
      id={buttonId}
      type="button"
      title="Mission Control"
      aria-label={count > 0 ? `Mission Control, ${counted(count, 'needs you', 'need you')}` : 'Mission Control'}
      aria-pressed={open}
      disabled={disabled}
      onClick={onClick}
      className={mergeClassNames(
        'relative mb-1 flex h-10 w-full shrink-0 cursor-pointer items-center gap-3 rounded-lg px-2.5 text-start font-medium text-rail-fg select-none',
        'group-data-collapsed/navigation:size-13 group-data-collapsed/navigation:justify-center group-data-collapsed/navigation:px-0',
        'hover:bg-(--sidebar-row-hover) aria-pressed:bg-(--sidebar-row-selected) disabled:cursor-default disabled:opacity-50',
        'outline-none focus-visible:outline-2 focus-visible:-outline-offset-2 focus-visible:outline-focus focus-visible:outline-solid',
        'transition-[background-color] duration-hover ease-ui-out motion-reduce:transition-none',
      )}
    >
      <span className="grid w-8 shrink-0 place-items-center">
        <Icon icon={iconRegistry.MissionControl} size="lg" />
      </span>
      <span className="min-w-0 flex-1 truncate group-data-collapsed/navigation:hidden">Mission Control</span>
      {count > 0 && (
        <Badge
          data-at-rest=""
          tone="accent"
          size="sm"
          className="min-w-badge-sm justify-center group-data-collapsed/navigation:absolute group-data-collapsed/navigation:end-0.5 group-data-collapsed/navigation:top-1 group-data-collapsed/navigation:ring-2 group-data-collapsed/navigation:ring-rail"
        >
          {count > 99 ? '99+' : count}
        </Badge>
      )}
    </button>
  )
}

/** The way to Mission Control, with the number of agents that wait for the person. */
export function ConnectedMissionControlButton() {
  const { workspace } = useWorkspace()
  const triage = useTriage()
  const count = useAttention(triage, (snapshot) => snapshot?.digest.counts.needs_you ?? 0)
  const isOpen = useShell((snapshot) => snapshot.missionControlOpen)
  return (
    <MissionControlSidebarButton
      count={count}
      open={isOpen}
      disabled={triage === null}
      onClick={() => workspace.setMissionControlOpen(!isOpen)}
    />
  )
}
