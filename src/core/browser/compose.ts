import { pause } from '#shared/clock.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import type { CoreServices, Neighbour } from '../neighbours.ts'
import { createBrowserOperationsChannel } from './operations/channel.ts'
import { createBrowserToolExecutor } from './operations/executor.ts'
import { connectPersonBrowser, leadsToDebugging } from './person/connect-browser.ts'
import { browserProfileLocations } from './person/profiles.ts'
import { personQuestion } from './person/questions.ts'
import { createUserBrowserSession, lastWordsMs } from './person/session.ts'

const lookAgainMs = 60_000

/** What agents do in the browsers of this computer. */
export function composeBrowserOperations(core: CoreServices): Neighbour {
  const { platform, origin, client, openSocket, credentials } = core
  const { app, notifier, opener } = platform
  const profiles = browserProfileLocations(app.platform, app.folder('home'), process.env)

  const notify = (text: string) =>
    ignoreFailure(
      notifier.isSupported().then((isSupported) => {
        if (isSupported) notifier.create({ title: 'Quillmar', body: text, silent: true }).show()
      }),
    )

  const userBrowser = createUserBrowserSession({
    connect: () => connectPersonBrowser(profiles),
    confirm: async (request, signal) => (await platform.questions.ask(personQuestion(request), signal)) === 0,
    notify,
  })
  const executor = createBrowserToolExecutor({
    browser: core.browserViews.agent,
    window: core.localBrowser,
    user: userBrowser,
    openExternal: opener.openAddress,
    isDebugging: (url) => leadsToDebugging(profiles, url),
    notify(text) {
      if (!core.mainWindow()?.isFocused()) notify(text)
    },
  })

  let deviceId: string | null = null
  // Whoever cannot say so lets nobody act here.
  const lentDevice = () => core.lentDevice().catch(() => null)
  const channel = createBrowserOperationsChannel({
    ...{ origin, client, openSocket, execute: executor.execute },
    allowed: async (id) => id === (await lentDevice()),
    target() {
      const { token, organizationId } = credentials() ?? {}
      return token && organizationId && deviceId ? { token, organizationId, deviceId } : null
    },
  })

  let lastLook = 0
  async function refreshDevice(): Promise<void> {
    const look = ++lastLook
    const lent = await lentDevice()
    if (look !== lastLook) return
    deviceId = lent
    if (deviceId === null) userBrowser.close()
    channel.refresh()
  }
  const refreshNow = () => ignoreFailure(refreshDevice())
  const timer = setInterval(refreshNow, lookAgainMs).unref()

  return {
    handlers: {
      releaseUserBrowser(_, released) {
        if (deviceId !== null && released === deviceId) userBrowser.close()
      },
    },
    sessionSteps: {
      closeBrowserOperations() {
        channel.close()
        // What one person shared is not the next one's.
        userBrowser.close()
      },
      refreshBrowserOperationsDevice: refreshNow,
    },
    lendingChanged: refreshNow,
    async beforeQuit() {
      clearInterval(timer)
      lastLook++
      channel.close()
      if (userBrowser.close()) await pause(lastWordsMs)
    },
  }
}
