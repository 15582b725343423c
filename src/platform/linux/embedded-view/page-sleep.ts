import type { DevToolsSession } from '../../devtools/connection.ts'
import type { PartitionPage } from './partition-browser.ts'

/** A page that nobody sees stands still and costs nothing. */
export interface PageSleep {
  setAwake(isAwake: boolean): Promise<void>
  /** For work that needs the page drawn. */
  whileAwake<Result>(work: () => Promise<Result>): Promise<Result>
}

export function createPageSleep(browser: DevToolsSession, { id, session }: PartitionPage): PageSleep {
  let windowId: Promise<number> | null = null
  let isAwake = true
  let isWanted = true
  let needs = 0

  const follow = async () => {
    const next = isWanted || needs > 0
    if (next === isAwake) return
    isAwake = next
    windowId ??= browser
      .send<{ windowId: number }>('Browser.getWindowForTarget', { targetId: id })
      .then((answer) => answer.windowId)
    const bounds = { windowState: next ? 'normal' : 'minimized' }
    // Only both together hide the page from itself, too.
    await Promise.all([
      browser.send('Browser.setWindowBounds', { windowId: await windowId, bounds }),
      session.send('Emulation.setFocusEmulationEnabled', { enabled: next }),
    ])
  }
  return {
    setAwake(next) {
      isWanted = next
      return follow()
    },
    async whileAwake(work) {
      needs++
      try {
        await follow()
        return await work()
      } finally {
        needs--
        await follow()
      }
    },
  }
}
