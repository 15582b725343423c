import type { Rectangle, WindowOptions } from '../contract.ts'
import type { DevToolsSession } from '../devtools/connection.ts'
import { createEvent } from '../event.ts'

type WindowState = 'normal' | 'maximized' | 'minimized' | 'fullscreen'

/** How the protocol names them. */
interface ProtocolBounds {
  readonly left?: number
  readonly top?: number
  readonly width?: number
  readonly height?: number
  readonly windowState?: WindowState
}

/** The window manager is still busy with the person's drag before that. */
const resizeSettleMs = 150

/** Knows the window's place. The browser tells nothing by itself, so the page's guard says when to look. */
export function trackWindowBounds(browser: DevToolsSession, windowId: number, options: WindowOptions) {
  const moved = createEvent()
  const resized = createEvent()
  const stateChanged = createEvent()
  let bounds: Rectangle = { x: 0, y: 0, width: options.width, height: options.height }
  let normal = bounds
  let state: WindowState = 'normal'
  let isStopped = false

  const set = (change: ProtocolBounds) => browser.send('Browser.setWindowBounds', { windowId, bounds: change })

  const take = (next: Required<ProtocolBounds>) => {
    const before = bounds
    const stateBefore = state
    bounds = { x: next.left, y: next.top, width: next.width, height: next.height }
    state = next.windowState
    if (state === 'normal') normal = bounds
    if (before.x !== bounds.x || before.y !== bounds.y) moved.raise()
    if (before.width !== bounds.width || before.height !== bounds.height) resized.raise()
    if (state !== stateBefore) stateChanged.raise()
  }

  const refresh = async () => {
    const answer = await browser.send<{ bounds: Required<ProtocolBounds> }>('Browser.getWindowBounds', { windowId })
    if (!isStopped) take(answer.bounds)
  }

  let settling: NodeJS.Timeout | undefined
  const keepMinimum = async () => {
    await refresh()
    const width = Math.max(bounds.width, options.minimumWidth)
    const height = Math.max(bounds.height, options.minimumHeight)
    if (state !== 'normal' || (width === bounds.width && height === bounds.height)) return
    await set({ width, height })
    await refresh()
  }

  return {
    /** Gives the window its first place. */
    async start() {
      const hasPosition = options.x !== undefined && options.y !== undefined
      await set({
        width: options.width,
        height: options.height,
        ...(hasPosition && { left: options.x, top: options.y }),
      })
      await refresh()
    },
    bounds: () => bounds,
    normalBounds: () => normal,
    state: () => state,
    refresh,
    async setState(next: WindowState) {
      await set({ windowState: next })
      await refresh()
    },
    async setPosition(x: number, y: number) {
      await set({ left: x, top: y })
      await refresh()
    },
    pageResized() {
      clearTimeout(settling)
      settling = setTimeout(() => keepMinimum().catch(() => undefined), resizeSettleMs)
    },
    stop() {
      isStopped = true
      clearTimeout(settling)
    },
    onMoved: moved.subscribe,
    onResized: resized.subscribe,
    onStateChanged: stateChanged.subscribe,
  }
}
