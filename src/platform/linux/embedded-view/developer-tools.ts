import { pause } from '#shared/clock.ts'
import type { DevToolsConnection, DevToolsSession } from '../../devtools/connection.ts'
import { createPageScreen, type PageScreen } from './page-screen.ts'

/** The browser's own tools for a page: one more page, which is shown in its place. */
export interface DeveloperTools extends PageScreen {
  /** The next click in the page shows what is there. */
  startPicking(): Promise<void>
  close(): Promise<void>
}

const largestWaitMs = 10_000

export async function openDeveloperTools(
  connection: DevToolsConnection,
  pageId: string,
  onPicture: (data: string, drawn: () => void) => void,
): Promise<DeveloperTools> {
  const { browser } = connection

  const open = async () => {
    const { targetId } = await browser.send<{ targetId: string }>('Target.openDevTools', { targetId: pageId })
    const { sessionId } = await browser.send<{ sessionId: string }>('Target.attachToTarget', {
      targetId,
      flatten: true,
    })
    const session: DevToolsSession = connection.session(sessionId)
    const run = async <Value>(expression: string) => {
      const { result } = await session.send<{ result: { value: Value } }>('Runtime.evaluate', {
        expression,
        awaitPromise: true,
        returnByValue: true,
      })
      return result.value
    }
    const limit = performance.now() + largestWaitMs
    while (!(await run<boolean>('!!document.querySelector(".root-view")'))) {
      if (performance.now() > limit) throw new Error('The developer tools did not open')
      await pause(50)
    }
    const close = () =>
      new Promise<void>((resolve) => {
        const stop = browser.on<{ targetId: string }>('Target.targetDestroyed', (gone) => {
          if (gone.targetId !== targetId) return
          stop()
          resolve()
        })
        browser.send('Target.closeTarget', { targetId }).catch(() => resolve())
      })
    return { session, run, close }
  }

  let tools = await open()
  // Docked, they would leave room for the page. The profile remembers it.
  const dockState = await tools.run<string | undefined>(
    'new Promise((resolve) => InspectorFrontendHost.getPreferences((all) => resolve(all.currentDockState)))',
  )
  if (dockState !== '"undocked"') {
    await tools.run(`InspectorFrontendHost.setPreference('currentDockState', '"undocked"')`)
    await tools.close()
    tools = await open()
  }
  const { session, run, close } = tools
  await Promise.all([
    session.send('Page.enable'),
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
  ])
  return {
    ...createPageScreen(session, onPicture),
    close,
    async startPicking() {
      await run('InspectorFrontendAPI.enterInspectElementMode()')
      // Right after their start the tools take a moment more, and nothing tells when.
      await pause(500)
    },
  }
}
