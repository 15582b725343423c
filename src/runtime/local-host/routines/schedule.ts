import type { StoredRoutine } from '../storage/routines.ts'

/** Whoever comes later has slept, or was switched off, and does not catch up. */
const latestStartMs = 30_000

const minuteMs = 60_000

export const firstRunAfter = (now: number, intervalMinutes: number): number => now + intervalMinutes * minuteMs

export interface DueRun {
  readonly routine: StoredRoutine
  /** Null when it came too late. */
  readonly dueAt: number | null
}

/**
 * What is to be done about a routine now; null when it waits. It keeps its rhythm, whatever was missed. A clock that was
 * set back must not leave it waiting for longer than its interval.
 */
export function dueRun(routine: StoredRoutine, now: number, canRun: boolean): DueRun | null {
  const { nextAt, intervalMinutes, missed } = routine
  const interval = intervalMinutes * minuteMs
  if (nextAt > now + interval) return { routine: { ...routine, nextAt: now + interval }, dueAt: null }
  if (nextAt > now) return null
  const passed = Math.floor((now - nextAt) / interval) + 1
  const lastDue = nextAt + (passed - 1) * interval
  const runs = canRun && now - lastDue <= latestStartMs
  return {
    routine: { ...routine, nextAt: lastDue + interval, missed: missed + passed - Number(runs) },
    dueAt: runs ? lastDue : null,
  }
}
