import type { EgressRouteRequest } from '#bridge/agent-browsers.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import type { DiscoverEgress } from './discovery.ts'
import type { BrowserEgressRoutes } from './routes.ts'

export interface PollerOptions {
  readonly routes: Pick<BrowserEgressRoutes, 'attach' | 'retain'>
  readonly discover: DiscoverEgress
  readonly intervalMs?: number
  readonly maxBackoffMs?: number
  readonly clock?: Clock
}

/** Keeps the routes of the agents that want one, also when nobody looks at them. */
export interface BrowserEgressPoller {
  /** Begins anew, at once. */
  start(): void
  stop(): void
}

const attachedAtOnce = 4

export function createBrowserEgressPoller(options: PollerOptions): BrowserEgressPoller {
  const { routes, discover, intervalMs = 15_000, maxBackoffMs = 120_000, clock = systemClock } = options
  const longestPause = Math.max(1, Math.floor(maxBackoffMs / intervalMs))
  /** By agent: how often attaching failed in a row, and the round in which it is tried again. */
  const failures = new Map<string, { readonly count: number; readonly nextRound: number }>()
  let round = 0
  let running: AbortController | null = null
  let stopTimer = () => {}

  async function attach(request: EgressRouteRequest, signal: AbortSignal): Promise<void> {
    const { agentId } = request
    try {
      await routes.attach(request)
      failures.delete(agentId)
    } catch {
      if (signal.aborted) return
      const count = (failures.get(agentId)?.count ?? 0) + 1
      failures.set(agentId, { count, nextRound: round + Math.min(2 ** (count - 1), longestPause) })
    }
  }

  async function cycle(signal: AbortSignal): Promise<void> {
    const candidates = await discover(signal)
    signal.throwIfAborted()
    routes.retain(candidates)
    round++
    for (const agentId of failures.keys()) {
      if (!candidates.some((candidate) => candidate.agentId === agentId)) failures.delete(agentId)
    }
    const due = candidates.filter(({ agentId }) => (failures.get(agentId)?.nextRound ?? 0) <= round)
    for (let start = 0; start < due.length; start += attachedAtOnce) {
      signal.throwIfAborted()
      await Promise.all(due.slice(start, start + attachedAtOnce).map((request) => attach(request, signal)))
    }
  }

  async function run(signal: AbortSignal): Promise<void> {
    // The next round tries again.
    await cycle(signal).catch(() => undefined)
    if (!signal.aborted) stopTimer = clock.after(intervalMs, () => void run(signal))
  }

  function stop(): void {
    running?.abort()
    stopTimer()
    failures.clear()
  }

  return {
    start() {
      stop()
      running = new AbortController()
      void run(running.signal)
    },
    stop,
  }
}
