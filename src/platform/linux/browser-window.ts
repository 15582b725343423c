import type { DevToolsSession } from '../devtools/connection.ts'
import { startChromium, type Chromium, type ChromiumOptions } from './chromium.ts'

/** The blank window that a browser of ours opens at its start. */
export interface BrowserWindow {
  readonly chromium: Chromium
  readonly session: DevToolsSession
  /** Also the id of the page's main frame. */
  readonly pageId: string
  readonly windowId: number
}

interface TargetInfo {
  readonly targetId: string
  readonly type: string
}

function findFirstPage({ connection, ended }: Chromium): Promise<string> {
  return new Promise((resolve, reject) => {
    let first: string | null = null
    connection.browser.on<{ targetInfo: TargetInfo }>('Target.targetCreated', ({ targetInfo }) => {
      if (targetInfo.type !== 'page') return
      if (first === null) {
        first = targetInfo.targetId
        return resolve(first)
      }
      // No second window may open; this is the last line behind the page's own guard.
      connection.browser.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => undefined)
    })
    connection.browser.send('Target.setDiscoverTargets', { discover: true }).catch(() => undefined)
    void ended.then(({ complaint }) => {
      const reason = complaint && ` It says: ${complaint}`
      reject(new Error(`The browser for Quillmar's window ended at its start.${reason}`))
    })
  })
}

export async function openBrowserWindow(options: ChromiumOptions): Promise<BrowserWindow> {
  const chromium = startChromium(options)
  try {
    const pageId = await findFirstPage(chromium)
    const { browser } = chromium.connection
    const [{ sessionId }, { windowId }] = await Promise.all([
      browser.send<{ sessionId: string }>('Target.attachToTarget', { targetId: pageId, flatten: true }),
      browser.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId: pageId }),
    ])
    return { chromium, pageId, windowId, session: chromium.connection.session(sessionId) }
  } catch (error) {
    await chromium.close()
    throw error
  }
}
