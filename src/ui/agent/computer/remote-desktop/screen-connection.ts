import type RFB from '@novnc/novnc'
import type { JsonObject } from '#shared/checks.ts'
import { type ComputerPlatform, createDesktopKeyboard, type DesktopKeyboard } from './desktop-keyboard.ts'
import { watchFocusLoss } from './watch-focus-loss.ts'

export type LoadRfb = () => Promise<typeof RFB>

/** The VNC client, which nobody loads who does not look at a screen. */
export const loadRfb: LoadRfb = async () => (await import('@novnc/novnc')).default

export interface ScreenStatus {
  readonly connected: boolean
  readonly error: string | null
}

export interface ScreenConnectionOptions {
  readonly container: HTMLElement
  readonly url: string
  readonly credentials: JsonObject | undefined
  readonly platform: ComputerPlatform
  /** Whether the screen of the computer may take the size of ours. Asked whenever that changes. */
  readonly mayResize: () => boolean
  readonly onStatus: (status: ScreenStatus) => void
}

export interface ScreenConnection {
  readonly keyboard: DesktopKeyboard | null
  focus(): void
  /** `mayResize` may answer differently now. */
  fit(): void
  close(): void
}

const timeoutMs = 30_000
/** On a smaller screen the programs of the computer would not fit. */
const smallest = { width: 640, height: 480 }

/** Shows the screen of a computer in `container`, and gives the person control of it. */
export function connectScreen(options: ScreenConnectionOptions): ScreenConnection {
  const { container, onStatus } = options
  const ended = new AbortController()
  const { signal } = ended
  let rfb: RFB | null = null
  let keyboard: DesktopKeyboard | null = null
  let pressed: Pick<PointerEvent, 'clientX' | 'clientY' | 'buttons'> | null = null

  let isOver = false

  const fail = (error: string) => {
    // What went wrong first is the reason; the end follows from it.
    if (isOver) return
    isOver = true
    clearTimeout(timer)
    if (signal.aborted) return
    keyboard?.releaseFocus()
    onStatus({ connected: false, error })
  }

  const timer = setTimeout(() => {
    onStatus({ connected: false, error: 'The computer is taking too long to connect. Try reconnecting.' })
    close()
  }, timeoutMs)

  function fit(): void {
    if (!rfb) return
    const { clientWidth: width, clientHeight: height } = container
    const isLargeEnough = width >= smallest.width && height >= smallest.height
    const resize = !rfb.viewOnly && isLargeEnough && options.mayResize()
    if (rfb.resizeSession !== resize) rfb.resizeSession = resize
  }

  function releasePointer(): void {
    const canvas = container.querySelector('canvas')
    const last = pressed
    pressed = null
    if (!last?.buttons) return
    const { clientX, clientY } = last
    canvas?.dispatchEvent(new MouseEvent('mouseup', { bubbles: true, cancelable: true, clientX, clientY, buttons: 0 }))
  }

  function close(): void {
    if (signal.aborted) return
    ended.abort()
    clearTimeout(timer)
    stopWatching()
    sizes.disconnect()
    keyboard?.dispose()
    // It complains when it has ended by itself.
    if (!isOver) rfb?.disconnect()
  }

  const stopWatching = watchFocusLoss(() => keyboard?.releaseFocus())
  const sizes = new ResizeObserver(fit)
  sizes.observe(container)
  for (const type of ['pointerdown', 'pointermove', 'pointerup'] as const) {
    container.addEventListener(type, ({ clientX, clientY, buttons }) => (pressed = { clientX, clientY, buttons }), {
      capture: true,
      signal,
    })
  }

  loadRfb()
    .then((Rfb) => {
      if (signal.aborted) return
      const { credentials } = options
      const screen = new Rfb(container, options.url, {
        shared: true,
        ...(credentials && { credentials: { target: '', ...credentials } }),
      })
      rfb = screen
      keyboard = createDesktopKeyboard(screen, releasePointer, options.platform)
      screen.viewOnly = true
      screen.scaleViewport = true
      screen.background = 'transparent'
      screen.addEventListener('connect', () => {
        if (signal.aborted) return
        clearTimeout(timer)
        screen.viewOnly = false
        fit()
        onStatus({ connected: true, error: null })
      })
      const refused = () => fail('The computer connection could not be authenticated. Reconnect to try again.')
      screen.addEventListener('securityfailure', refused)
      screen.addEventListener('credentialsrequired', () => {
        refused()
        // It would wait for them for ever.
        screen.disconnect()
      })
      screen.addEventListener('disconnect', () => fail('The computer connection ended. Reconnect to continue.'))
    })
    .catch(() => fail('The computer viewer could not load. Reconnect to try again.'))

  return {
    get keyboard() {
      return keyboard
    },
    focus: () => rfb?.focus(),
    fit,
    close,
  }
}
