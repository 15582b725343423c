import type { Subscribe } from '#platform/contract.ts'
import type { SessionMonitor } from './access.ts'

/** What the operating system says of the person's session. */
export interface PowerMonitor {
  readonly onLock: Subscribe
  readonly onUnlock: Subscribe
  readonly onSuspend: Subscribe
  readonly onResume: Subscribe
  /** May fail, or name a state that is not known here. */
  idleState(thresholdSeconds: number): string
}

export function createSessionMonitor(power: PowerMonitor): SessionMonitor {
  let isLocked = false
  let isSleeping = false
  return {
    state() {
      if (isSleeping) return 'sleeping'
      if (isLocked) return 'locked'
      try {
        const state = power.idleState(1)
        if (state === 'locked') return 'locked'
        return state === 'active' || state === 'idle' ? 'available' : 'session-unavailable'
      } catch {
        return 'session-unavailable'
      }
    },
    subscribe(listener) {
      const after = (change: () => void) => () => {
        change()
        listener()
      }
      const ends = [
        power.onLock(after(() => (isLocked = true))),
        power.onUnlock(after(() => (isLocked = false))),
        power.onSuspend(after(() => (isSleeping = true))),
        power.onResume(after(() => (isSleeping = false))),
      ]
      return () => ends.forEach((end) => end())
    },
  }
}
