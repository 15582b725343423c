import type { LocalRoutine } from '#shared/local-agents/records.ts'
import type { Routine } from '#ui/state/api/records.ts'

const obstacles = new Map([
  ['unavailable', 'OpenClaw scheduling is unavailable. The Local host will retry.'],
  ['inference-disconnected', 'Reconnect inference or move this routine to another conversation.'],
  ['conversation-unresolved', 'The previous turn is unresolved. Edit the routine to move it to a new conversation.'],
  ['host-restart-required', 'Turn off background operation, then quit and reopen Desktop to resume scheduling.'],
])

const timeText = (time: number): string | undefined => {
  const date = new Date(time)
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString()
}

/** A routine of this computer as the panel shows routines. */
export function toRoutinePanelRecord(routine: LocalRoutine): Routine {
  const { id, text, enabled = true, intervalMinutes, missed, scheduleStatus = '', nextAt, lastRun } = routine
  const obstacle = obstacles.get(scheduleStatus)
  const isPreparing = scheduleStatus === 'preparing'
  const next = enabled && !obstacle && !isPreparing && nextAt !== undefined ? timeText(nextAt) : undefined
  const last = lastRun && timeText(lastRun.at)
  return {
    id,
    name: text,
    enabled,
    managed: false,
    schedule_label: `Every ${intervalMinutes} min · ${missed} missed${isPreparing ? ' · Preparing schedule…' : ''}`,
    ...(next !== undefined && { next_run_at: next }),
    ...(last !== undefined && { last_run_at: last }),
    ...(lastRun && { last_status: lastRun.status }),
    ...(obstacle !== undefined && { last_error: obstacle }),
  }
}
