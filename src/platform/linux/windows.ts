import { join } from 'node:path'
import { type App, NotAvailable, type Rectangle, type WindowOptions, type Windows } from '../contract.ts'
import { createEvent } from '../event.ts'
import { type BrowserWindow, openBrowserWindow } from './browser-window.ts'
import { createMainWindow, type LinuxWindow } from './main-window.ts'

export interface LinuxWindows extends Windows {
  create(options: WindowOptions): Promise<LinuxWindow>
  current(): LinuxWindow | null
  closeAll(): Promise<void>
  readonly onAllClosed: ReturnType<typeof createEvent>['subscribe']
}

interface ScreenInfo {
  readonly availLeft: number
  readonly availTop: number
  readonly availWidth: number
  readonly availHeight: number
}

/** The browser's own first place ignores the frame, whose title bar would then lie above the screen. */
function placed(options: WindowOptions, area: Rectangle | undefined): WindowOptions {
  if (!area || (options.x !== undefined && options.y !== undefined)) return options
  const middle = (start: number, room: number, size: number) => start + Math.max(0, Math.round((room - size) / 2))
  return {
    ...options,
    x: middle(area.x, area.width, options.width),
    y: middle(area.y, area.height, options.height),
  }
}

type StartOptions = Pick<WindowOptions, 'title' | 'backgroundColor'>

/** The page's first colour on a dark desktop. */
const darkBackground = '#202020'

/** Small enough to paint at once, in the colour of the page that replaces it. */
function startPage({ title, backgroundColor }: StartOptions): string {
  const safeTitle = title.replace(/[<&]/g, '')
  const background = `light-dark(${backgroundColor.replace(/[^#\da-z]/gi, '')},${darkBackground})`
  const html = `<title>${safeTitle}</title><body style="color-scheme:light dark;background:${background}">`
  return `data:text/html,${encodeURIComponent(html)}`
}

function extraSwitches(app: App): string[] {
  // A port would let any program of this machine drive the application.
  if (app.isPackaged) return []
  const port = app.switchValue('remote-debugging-port')
  return [
    ...(app.hasSwitch('headless') ? ['--headless=new', '--screen-info={1600x1000}'] : []),
    ...(port === undefined ? [] : [`--remote-debugging-port=${port}`]),
  ]
}

export function createWindows(app: App, chromiumSwitches: readonly string[]): LinuxWindows {
  const allClosed = createEvent()
  let startOptions: StartOptions = { title: '', backgroundColor: '#ffffff' }
  /** Opened ahead; the next window takes it. */
  let blank: Promise<BrowserWindow> | null = null
  let current: LinuxWindow | null = null
  let lastEnd: Promise<unknown> | null = null

  const open = async () => {
    // Two browsers on one profile would become one. The first starts at once, before the core does anything else.
    if (lastEnd) await lastEnd
    const switches = extraSwitches(app)
    const { DISPLAY, WAYLAND_DISPLAY } = process.env
    if (!DISPLAY && !WAYLAND_DISPLAY && !switches.includes('--headless=new')) {
      throw new NotAvailable('Quillmar needs a desktop session: neither DISPLAY nor WAYLAND_DISPLAY is set.')
    }
    const window = await openBrowserWindow({
      profileFolder: join(app.folder('userData'), 'page'),
      startPage: startPage(startOptions),
      windowClass: startOptions.title.replaceAll(' ', ''),
      extraSwitches: [...switches, ...chromiumSwitches],
    })
    lastEnd = window.chromium.ended
    return window
  }

  const nextBlank = () => {
    if (!blank) {
      const opening = open()
      blank = opening
      opening.catch(() => {
        if (blank === opening) blank = null
      })
    }
    return blank
  }

  const workAreas = async () => {
    const { session } = current ? current : await nextBlank()
    const { screenInfos } = await session.send<{ screenInfos: ScreenInfo[] }>('Emulation.getScreenInfos')
    return screenInfos.map((screen): Rectangle => ({
      x: screen.availLeft,
      y: screen.availTop,
      width: screen.availWidth,
      height: screen.availHeight,
    }))
  }

  return {
    prepare(options) {
      startOptions = options
      void nextBlank()
    },
    async create(options) {
      if (current) throw new Error('The window is already open')
      startOptions = options
      const [area] = await workAreas()
      const window = await nextBlank()
      blank = null
      try {
        current = await createMainWindow(window, placed(options, area))
      } catch (error) {
        await window.chromium.close()
        throw error
      }
      const created = current
      created.onClosed(() => {
        if (current === created) current = null
        allClosed.raise()
      })
      return created
    },
    workAreas,
    current: () => current,
    async closeAll() {
      await current?.close()
      const unused = await blank?.catch(() => null)
      await unused?.chromium.close()
    },
    onAllClosed: allClosed.subscribe,
  }
}
