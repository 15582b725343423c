import { randomUUID } from 'node:crypto'
import type { LocalBrowserOpenRequest } from '#bridge/records.ts'
import { type Clock, systemClock } from '#shared/clock.ts'

export interface LocalBrowserBridgeCollaborators {
  /** False when there is no window that could take it. */
  open(request: LocalBrowserOpenRequest): boolean
  closeTab(tabId: string): void
  /** Brings the window forward, and opens it when it is closed. */
  reveal(): Promise<void>
  readonly timeoutMs?: number
  readonly clock?: Clock
}

const askAgainMs = 1_000

/** How an agent has the page show a web page beside its conversation. */
export interface LocalBrowserBridge {
  /** Settles when the page has taken it, or has not for too long. */
  show(request: Omit<LocalBrowserOpenRequest, 'id'>): Promise<void>
  hide(tabId: string): void
  /** The page has taken a request. */
  shown(id: unknown): void
  close(): void
}

export function createLocalBrowserBridge(collaborators: LocalBrowserBridgeCollaborators): LocalBrowserBridge {
  const { open, closeTab, reveal, timeoutMs = 10_000, clock = systemClock } = collaborators
  const waiting = new Map<string, () => void>()
  return {
    async show(request) {
      await reveal()
      const id = randomUUID()
      await new Promise<void>((resolve) => {
        let stopAsking = () => {}
        const end = () => {
          waiting.delete(id)
          stopTimer()
          stopAsking()
          resolve()
        }
        const stopTimer = clock.after(timeoutMs, end)
        waiting.set(id, end)
        // A page that is still opening cannot show it yet.
        const ask = () => {
          if (!open({ id, ...request })) return end()
          stopAsking = clock.after(askAgainMs, ask)
        }
        ask()
      })
    },
    hide: closeTab,
    shown(id) {
      if (typeof id === 'string') waiting.get(id)?.()
    },
    close() {
      for (const end of [...waiting.values()]) end()
    },
  }
}
