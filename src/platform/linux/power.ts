import type { Power } from '../contract.ts'
import { createEvent } from '../event.ts'
import { connectSystemBus } from './bus.ts'

const manager = {
  service: 'org.freedesktop.login1',
  path: '/org/freedesktop/login1',
  interface: 'org.freedesktop.login1.Manager',
}
const checkMs = 10_000
const sleptMs = 20_000

/** While the machine sleeps, only the wall clock goes on. */
function watchClocks(onResume: () => void): void {
  const difference = () => Date.now() - performance.now()
  let last = difference()
  setInterval(() => {
    const now = difference()
    if (now - last > sleptMs) onResume()
    last = now
  }, checkMs).unref()
}

export function createPower(): Power {
  const resume = createEvent()
  const watch = async () => {
    const bus = await connectSystemBus()
    try {
      await bus.call({ ...manager, interface: 'org.freedesktop.DBus.Peer' }, 'Ping')
      await bus.watch({ path: manager.path, interface: manager.interface }, ({ member, body: [isGoingToSleep] }) => {
        if (member === 'PrepareForSleep' && isGoingToSleep === false) resume.raise()
      })
    } catch (error) {
      bus.close()
      throw error
    }
    bus.onEnded(() => watchClocks(resume.raise))
  }
  let isWatching = false
  return {
    onResume(listener) {
      // Not before somebody listens: loading the bus would hold up the window's start.
      if (!isWatching) watch().catch(() => watchClocks(resume.raise))
      isWatching = true
      return resume.subscribe(listener)
    },
  }
}
