import type { Rectangle, WindowOptions, WindowPlace } from '../contract.ts'
import type { DevToolsSession } from '../devtools/connection.ts'
import { createEvent } from '../event.ts'
import type { BrowserWindow } from './browser-window.ts'

type WindowState = 'normal' | 'maximized' | 'minimized' | 'fullscreen'

/** How the protocol names them. */
interface ProtocolBounds {
  readonly left?: number
  readonly top?: number
  readonly width?: number
  readonly height?: number
  readonly windowState?: WindowState
}

/** The window manager is still busy before that: with the person's drag, or with the step to another state. */
const settleMs = 150

/** The browser's own first place ignores the frame, whose title bar would then lie above the screen. */
function placeOn(area: Rectangle | undefined, { x, y, width, height }: WindowPlace): Rectangle {
  if (x !== undefined && y !== undefined) return { x, y, width, height }
  const middle = (start: number, room: number, size: number) => start + Math.max(0, Math.round((room - size) / 2))
  return {
    x: area ? middle(area.x, area.width, width) : 0,
    y: area ? middle(area.y, area.height, height) : 0,
    width,
    height,
  }
}

/** Knows the window's place. The browser tells nothing by itself, so the page's guard says when to look. */
export function trackWindowBounds(browser: DevToolsSession, window: BrowserWindow, options: WindowOptions) {
  const moved = createEvent()
  const resized = createEvent()
  const stateChanged = createEvent()
  let bounds: Rectangle = { x: 0, y: 0, width: options.minimumWidth, height: options.minimumHeight }
  /** Where it last stayed outside of the other states. On its way into one of them it may have that one's size already. */
  let normal = bounds
  let isMaximized = false
  let state: WindowState = 'normal'
  let staying: NodeJS.Timeout | undefined
  let isStopped = false

  const set = async (change: ProtocolBounds) =>
    browser.send('Browser.setWindowBounds', { windowId: await window.windowId, bounds: change })

  const take = (next: Required<ProtocolBounds>) => {
    const before = bounds
    const stateBefore = state
    bounds = { x: next.left, y: next.top, width: next.width, height: next.height }
    state = next.windowState
    clearTimeout(staying)
    if (state === 'normal') staying = setTimeout(() => (normal = bounds), settleMs)
    // Minimised or in full screen it returns to what it was before.
    if (state === 'normal' || state === 'maximized') isMaximized = state === 'maximized'
    if (before.x !== bounds.x || before.y !== bounds.y) moved.raise()
    if (before.width !== bounds.width || before.height !== bounds.height) resized.raise()
    if (state !== stateBefore) stateChanged.raise()
  }

  const refresh = async () => {
    const answer = await browser.send<{ bounds: Required<ProtocolBounds> }>('Browser.getWindowBounds', {
      windowId: await window.windowId,
    })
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
      const workAreas = await window.workAreas
      const place = options.choosePlace(workAreas)
      bounds = placeOn(workAreas[0], place)
      normal = bounds
      const { x: left, y: top, width, height } = bounds
      isMaximized = place.maximized === true
      if (isMaximized) state = 'maximized'
      await Promise.all([
        set({ left, top, width, height }),
        // It gets there later than the answer to this; the page's guard tells when.
        isMaximized ? set({ windowState: 'maximized' }) : refresh(),
      ])
    },
    bounds: () => bounds,
    normalBounds: () => (state === 'normal' ? bounds : normal),
    state: () => state,
    isMaximized: () => isMaximized,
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
      settling = setTimeout(() => keepMinimum().catch(() => undefined), settleMs)
    },
    stop() {
      isStopped = true
      clearTimeout(settling)
      clearTimeout(staying)
    },
    onMoved: moved.subscribe,
    onResized: resized.subscribe,
    onStateChanged: stateChanged.subscribe,
  }
}
