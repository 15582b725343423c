import { cdpModifiers, createHeldKeys } from '#shared/page-stream/keys.ts'
import { createClickCounter, heldButton, wheelUnit } from '#shared/page-stream/pointer.ts'
import type { DevToolsSession } from '../../devtools/connection.ts'
import type { Display, KeyReport, PointerReport } from './page-scripts/stage-types.ts'

export interface ScreenSize extends Display {
  readonly width: number
  readonly height: number
}

/** Picture and input of one page, also of the developer tools. */
export interface PageScreen {
  /** Its window must not be minimised. */
  show(size: ScreenSize): Promise<void>
  hide(): Promise<void>
  pointer(report: PointerReport): Promise<unknown>
  key(report: KeyReport): Promise<unknown>
  compose(text: string): Promise<unknown>
  insert(text: string): Promise<unknown>
  edit(command: string): Promise<void>
  /** By Tab, from the side that it came from. */
  enter(isBack: boolean): Promise<void>
}

/** From there on a picture counts as a photograph. In bytes for each pixel. */
const photographDensity = 0.5
const restMs = 400
const buttons = ['left', 'middle', 'right', 'back', 'forward'] as const

export function createPageScreen(
  session: DevToolsSession,
  onPicture: (data: string, drawn: () => void) => void,
): PageScreen {
  const clicks = createClickCounter()
  const keys = createHeldKeys()
  let clickCount = 0
  let size: ScreenSize | null = null
  let format: 'png' | 'jpeg' = 'png'
  let recent: number[] = []
  let rest: ReturnType<typeof setTimeout> | undefined

  const start = async (next: typeof format) => {
    if (!size) return
    format = next
    const { width, height, scale } = size
    // Otherwise it answers "already active". Every start brings a picture at once.
    session.send('Page.stopScreencast').catch(() => undefined)
    await session.send('Page.startScreencast', {
      format,
      quality: 70,
      maxWidth: Math.round(width * scale),
      maxHeight: Math.round(height * scale),
    })
  }
  const change = (next: typeof format) => {
    // Between two processes of a page there is none to ask; the next one brings its own picture.
    if (format !== next) start(next).catch(() => undefined)
  }
  /** Text is sharp at once, and costs no more so. Photographs that move do, until they rest. */
  const adaptFormat = (data: string, { width, height, scale }: ScreenSize) => {
    const now = performance.now()
    recent = [...recent.filter((time) => now - time < 1000), now]
    const density = (data.length * 0.75) / (width * height * scale ** 2)
    if (recent.length > 3 && density > photographDensity) change('jpeg')
    clearTimeout(rest)
    rest = setTimeout(() => change('png'), restMs)
  }
  session.on<{ data: string; sessionId: number }>('Page.screencastFrame', ({ data, sessionId }) => {
    const drawn = () => void session.send('Page.screencastFrameAck', { sessionId }).catch(() => undefined)
    if (!size) return drawn()
    adaptFormat(data, size)
    onPicture(data, drawn)
  })

  const press = async (key: object, more?: object) => {
    await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key, ...more })
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key })
  }
  return {
    async show(next) {
      const isSame = size && Object.entries(next).every(([name, value]) => size![name as keyof ScreenSize] === value)
      if (isSame) return
      size = next
      const { width, height, scale, isDark } = next
      await session.send('Emulation.setEmulatedMedia', {
        features: [{ name: 'prefers-color-scheme', value: isDark ? 'dark' : 'light' }],
      })
      await session.send('Emulation.setDeviceMetricsOverride', {
        width,
        height,
        deviceScaleFactor: scale,
        mobile: false,
        screenWidth: width,
        screenHeight: height,
      })
      await start('png')
    },
    async hide() {
      size = null
      clearTimeout(rest)
      await session.send('Page.stopScreencast').catch(() => undefined)
    },
    pointer({ kind, x, y, button, buttons: held, modifiers, time, ...wheel }) {
      const event = { x, y, buttons: held, modifiers: cdpModifiers(modifiers) }
      const dispatch = (type: string, more: object) =>
        session.send('Input.dispatchMouseEvent', { type, ...event, ...more })
      if (kind === 'down') clickCount = clicks({ x, y }, time)
      switch (kind) {
        case 'down':
          return dispatch('mousePressed', { button: buttons[button], clickCount })
        case 'up':
          return dispatch('mouseReleased', { button: buttons[button], clickCount })
        case 'move':
          return dispatch('mouseMoved', { button: heldButton(held) })
        case 'wheel': {
          const unit = wheelUnit(wheel.deltaMode, size?.height ?? 0)
          return dispatch('mouseWheel', { deltaX: wheel.deltaX * unit, deltaY: wheel.deltaY * unit })
        }
      }
    },
    async key({ isDown, isRepeat, location, ...pressed }) {
      const input = isDown ? keys.down(pressed) : keys.up(pressed)
      if (input) await session.send('Input.dispatchKeyEvent', { ...input, location, autoRepeat: isRepeat })
    },
    compose: (text) =>
      session.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length }),
    insert: (text) => session.send('Input.insertText', { text }),
    edit: (command) => press({ key: 'F24', code: 'F24', windowsVirtualKeyCode: 135 }, { commands: [command] }),
    async enter(isBack) {
      await session.send('Runtime.evaluate', {
        expression: 'document.activeElement?.blur(); getSelection().removeAllRanges()',
      })
      await press({ key: 'Tab', code: 'Tab', windowsVirtualKeyCode: 9, modifiers: isBack ? 8 : 0 })
    },
  }
}
