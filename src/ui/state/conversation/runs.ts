import type { Clock } from '#shared/clock.ts'
import type { ConversationRun } from './types.ts'

export function isActiveStatus(status: string | undefined): boolean {
  return status === 'accepted' || status === 'running'
}

export function isTerminalStatus(status: string | undefined): boolean {
  return status === 'completed' || status === 'failed' || status === 'cancelled'
}

/** A run without a sign for so long is not waited for. */
export const silentRunMs = 60_000

/** A run is live from its first sign until it finishes or stops reporting. */
export interface Runs {
  isLive(runId: string): boolean
  isFinished(runId: string): boolean
  isInterrupted(runId: string): boolean
  startedLive(): readonly string[]
  /** When its first sign came here. */
  startedAt(runId: string): number | undefined
  start(runId: string, at?: number): void
  interrupt(runId: string): void
  /** Takes in the state of a run as the service reports it. */
  report(run: ConversationRun): void
  /** Takes in what a receipt says for good, also when that is only that the outcome is unknown. */
  settle(run: ConversationRun): void
  result(runId: string): ConversationRun | null
  /** Interrupts the runs that started at least `limit` ago; `next` is how long the next one may still be silent. */
  interruptOlderThan(limit: number): { readonly hasStalled: boolean; readonly next: number | null }
}

export function createRuns(clock: Clock): Runs {
  const startTimes = new Map<string, number>()
  const interrupted = new Set<string>()
  const results = new Map<string, ConversationRun>()

  const isFinished = (runId: string): boolean => isTerminalStatus(results.get(runId)?.status)
  const isLive = (runId: string): boolean => !isFinished(runId) && !interrupted.has(runId)
  const start = (runId: string, at: number = clock.now()): void => {
    if (isFinished(runId)) return
    interrupted.delete(runId)
    results.delete(runId)
    if (!startTimes.has(runId)) startTimes.set(runId, at)
  }
  const interrupt = (runId: string): void => void interrupted.add(runId)
  const settle = (run: ConversationRun): void => {
    results.set(run.run_id, { ...results.get(run.run_id), ...run })
    if (isTerminalStatus(run.status)) interrupted.delete(run.run_id)
    else interrupt(run.run_id)
  }

  return {
    isLive,
    isFinished,
    isInterrupted: (runId) => interrupted.has(runId),
    startedLive: () => [...startTimes.keys()].filter(isLive),
    startedAt: (runId) => startTimes.get(runId),
    start,
    interrupt,
    report(run) {
      if (isActiveStatus(run.status)) start(run.run_id)
      else if (isTerminalStatus(run.status)) settle(run)
      else if (!isFinished(run.run_id)) interrupt(run.run_id)
    },
    settle,
    result: (runId) => results.get(runId) ?? null,
    interruptOlderThan(limit) {
      const oldest = clock.now() - limit
      let hasStalled = false
      let next: number | null = null
      for (const [runId, at] of startTimes) {
        if (!isLive(runId)) continue
        if (at <= oldest) {
          interrupted.add(runId)
          hasStalled = true
        } else next = Math.min(next ?? Infinity, at - oldest)
      }
      return { hasStalled, next }
    },
  }
}
