import { pause } from '#shared/clock.ts'
import { DevToolsTimeout } from '#shared/devtools/calls.ts'
import { type ClientContext, isPageReplaced } from './context.ts'
import type { Navigation } from './navigation.ts'
import { metricsOf, type PageFrames } from './page-frames.ts'

export interface Selection {
  select(targetId: string): Promise<void>
  /** Leaves the selected tab; it stays the selected one. Settles when the browser knows. */
  detach(): Promise<void>
  /** The selected tab is gone, or the connection is. */
  drop(): void
}

export interface SelectionOptions {
  readonly frames: PageFrames
  readonly navigation: Navigation
  readonly beforeSelect: () => void
}

const screencast = {
  format: 'jpeg',
  quality: 65,
  maxWidth: 1120,
  maxHeight: 760,
  maxFramesInFlight: 2,
  sendLastFrame: true,
} as const

/** A page answers at once, unless something holds it up. */
const answerMs = 2500

/** So long a page may need to take the place of another. */
const replacementMs = 200

/** Attaches to one tab at a time. */
export function createSelection(
  context: ClientContext,
  { frames, navigation, beforeSelect }: SelectionOptions,
): Selection {
  const { call, page, patch } = context
  // It may have ended by itself.
  const detachFrom = (sessionId: string) => call('Target.detachFromTarget', { sessionId }).catch(() => undefined)

  function drop(): string | null {
    const { session } = page
    page.generation++
    page.session = null
    frames.reset()
    patch({ pageReady: false, standstill: null, loading: false, dialog: null })
    return session
  }

  /**
   * A page that asked something while nobody was attached answers only when that is settled. One that waits for the next
   * page does not answer either, but tells its measures.
   */
  async function awaitPage(session: string, isCurrent: () => boolean): Promise<void> {
    const settled = new AbortController()
    let isAlive = false
    call('Performance.getMetrics', undefined, session).then(
      () => (isAlive = true),
      () => undefined,
    )
    pause(answerMs, settled.signal).then(
      () => !isAlive && isCurrent() && patch({ standstill: 'question', loading: false }),
      () => undefined,
    )
    try {
      while (isCurrent()) {
        try {
          await call('Page.enable', {}, session)
          return
        } catch (error) {
          if (!(error instanceof DevToolsTimeout)) throw error
        }
      }
    } finally {
      settled.abort()
    }
  }

  async function attach(targetId: string, isCurrent: () => boolean): Promise<void> {
    const { sessionId: session } = await call('Target.attachToTarget', { targetId, flatten: true })
    if (!isCurrent()) return void detachFrom(session)
    page.session = session
    // The browser takes them in this order, so none has to wait for the answer to the one before.
    const answers = awaitPage(session, isCurrent)
    const rest = Promise.all([
      call('Target.activateTarget', { targetId }),
      call('Emulation.setDeviceMetricsOverride', metricsOf(frames.viewport), session),
      call('Page.startScreencast', screencast, session),
      navigation.readHistory(),
    ])
    rest.catch(() => undefined)
    await answers
    // The page behaves as if it had the focus. Told while it asks something, it would crash as soon as it is reloaded.
    await Promise.all([rest, frames.measure(), call('Emulation.setFocusEmulationEnabled', { enabled: true }, session)])
    if (!isCurrent()) return
    patch({ loading: false, pageReady: true, standstill: null })
    frames.refresh()
  }

  async function select(targetId: string): Promise<void> {
    beforeSelect()
    const old = drop()
    const { generation } = page
    const isCurrent = () => !context.isClosed() && page.generation === generation
    const tab = context.getSnapshot().tabs.find((one) => one.targetId === targetId)
    const blank = { canBack: false, canForward: false, error: null }
    patch({ activeId: targetId, url: tab?.url ?? '', loading: true, ...blank })
    if (old !== null) void detachFrom(old)
    try {
      await attach(targetId, isCurrent)
    } catch (error) {
      // What was asked of a page that was held up, or was replaced, has to be asked anew.
      const isOutdated = (page.session !== null && error instanceof DevToolsTimeout) || isPageReplaced(error)
      if (isOutdated) await pause(replacementMs)
      if (!isCurrent()) return
      if (isOutdated) return select(targetId)
      patch({ loading: false })
      context.report(error)
    }
  }

  return {
    select,
    async detach() {
      const old = drop()
      if (old !== null) await detachFrom(old)
    },
    drop: () => void drop(),
  }
}
