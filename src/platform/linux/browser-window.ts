import type { Rectangle } from '../contract.ts'
import type { DevToolsSession } from '../devtools/connection.ts'
import { startChromium, type Chromium, type ChromiumOptions } from './chromium.ts'

/** The blank window that a browser of ours opens at its start. */
export interface BrowserWindow {
  readonly chromium: Chromium
  readonly session: DevToolsSession
  /** Also the id of the page's main frame. */
  readonly pageId: string
  // Asked already, so that nobody waits for one answer before the next question.
  readonly windowId: Promise<number>
  readonly workAreas: Promise<readonly Rectangle[]>
}

interface TargetInfo {
  readonly targetId: string
  readonly type: string
}

interface AttachedPage {
  readonly sessionId: string
  readonly targetInfo: TargetInfo
}

interface ScreenInfo {
  readonly availLeft: number
  readonly availTop: number
  readonly availWidth: number
  readonly availHeight: number
}

/** What the page is built for. In an older one it would stay blank. */
const oldestVersion = 145

function attachToFirstPage({ connection, ended }: Chromium): Promise<AttachedPage> {
  return new Promise((resolve, reject) => {
    let first: string | null = null
    const refuseOld = ({ product }: { product: string }) => {
      const version = parseInt(product.split('/')[1]!)
      if (version >= oldestVersion) return
      reject(new Error(`Quillmar needs a browser of version ${oldestVersion} or later, and this one is ${version}.`))
    }
    // Only the first answer settles it.
    connection.browser.send<{ product: string }>('Browser.getVersion').then(refuseOld, () => undefined)
    connection.browser.on<AttachedPage>('Target.attachedToTarget', resolve)
    connection.browser.on<{ targetInfo: TargetInfo }>('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.type !== 'page') return
      first ??= targetInfo.targetId
      if (targetInfo.targetId === first) return
      // No second window may open; this is the last line behind the page's own guard.
      connection.browser.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => undefined)
    })
    connection.browser.send('Target.setDiscoverTargets', { discover: true }).catch(() => undefined)
    connection.browser
      .send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: false,
        flatten: true,
        filter: [{ type: 'page' }],
      })
      .catch(() => undefined)
    void ended.then(({ complaint }) => {
      const reason = complaint && ` It says: ${complaint}`
      reject(new Error(`The browser for Quillmar's window ended at its start.${reason}`))
    })
  })
}

const workAreaOf = (screen: ScreenInfo): Rectangle => ({
  x: screen.availLeft,
  y: screen.availTop,
  width: screen.availWidth,
  height: screen.availHeight,
})

export async function openBrowserWindow(options: ChromiumOptions): Promise<BrowserWindow> {
  const chromium = startChromium(options)
  try {
    const { sessionId, targetInfo } = await attachToFirstPage(chromium)
    const pageId = targetInfo.targetId
    const session = chromium.connection.session(sessionId)
    const windowId = chromium.connection.browser
      .send<{ windowId: number }>('Browser.getWindowForTarget', { targetId: pageId })
      .then((answer) => answer.windowId)
    const workAreas = session
      .send<{ screenInfos: ScreenInfo[] }>('Emulation.getScreenInfos')
      .then(({ screenInfos }) => screenInfos.map(workAreaOf))
    // Whoever makes a window of it learns of the failure.
    for (const answer of [windowId, workAreas]) answer.catch(() => undefined)
    return { chromium, pageId, windowId, workAreas, session }
  } catch (error) {
    await chromium.close()
    throw error
  }
}
