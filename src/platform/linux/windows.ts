import { join } from 'node:path'
import { type App, NotAvailable, type WindowOptions, type Windows } from '../contract.ts'
import { createEvent } from '../event.ts'
import { type BrowserWindow, openBrowserWindow } from './browser-window.ts'
import { createMainWindow, type LinuxWindow } from './main-window.ts'
import { windowNaming } from './window-class.ts'

export interface LinuxWindows extends Windows {
  create(options: WindowOptions): Promise<LinuxWindow>
  current(): LinuxWindow | null
  closeAll(): Promise<void>
  readonly onAllClosed: ReturnType<typeof createEvent>['subscribe']
}

type StartOptions = Pick<WindowOptions, 'title' | 'backgroundColor'>

/** The page's first colour on a dark desktop. */
const darkBackground = '#202020'

/** Small enough to paint at once, in the colour of the page that replaces it. */
function startPage({ title, backgroundColor }: StartOptions): string {
  const safeTitle = title.replace(/[<&]/g, '')
  const background = `light-dark(${backgroundColor.replace(/[^#\da-z]/gi, '')},${darkBackground})`
  const html = `<title>${safeTitle}</title><body style="color-scheme:light dark;background:${background}">`
  return `data:${windowNaming(title).startType},${encodeURIComponent(html)}`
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
      windowClass: windowNaming(startOptions.title).windowClass,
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

  return {
    prepare(options) {
      startOptions = options
      void nextBlank()
    },
    async create(options) {
      if (current) throw new Error('The window is already open')
      startOptions = options
      const window = await nextBlank()
      blank = null
      try {
        current = await createMainWindow(window, options)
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
    current: () => current,
    async closeAll() {
      await current?.close()
      const unused = await blank?.catch(() => null)
      await unused?.chromium.close()
    },
    onAllClosed: allClosed.subscribe,
  }
}
