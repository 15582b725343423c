import type { ScreenControl } from '#platform/contract.ts'
import type { SessionMonitor } from './access.ts'

export function createSessionMonitor(power: ScreenControl): SessionMonitor {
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
