import type { Core } from './composition.ts'
import { ignoreFailure } from './ignore-failure.ts'

const updateCheckInterval = 30 * 60 * 1000

/** Answers what the desktop and the person do to the application as a whole. */
export function followApplicationEvents(core: Core): void {
  const { platform, identity, neighbours, updates, quitTracker, notifications } = core
  const { app } = platform
  let hasClosedAllWindows = false
  const confirmQuit = async (isDemanded: boolean) =>
    (await core.canLeaveWindow()) && (isDemanded || (await neighbours.confirmQuit()))

  app.onSecondInstance((start) => {
    // The window that it would bring forward is about to go.
    if (quitTracker.isQuitting || core.isWindowClosing()) return start.refuse()
    for (const link of linksAmong(start.arguments, identity.scheme)) core.openDeepLink(link)
    ignoreFailure(core.revealMainWindow())
  })
  app.onAllWindowsClosed(() => {
    if (app.platform === 'darwin') return
    hasClosedAllWindows = true
    app.quit()
  })
  app.onBeforeQuit((request) => {
    notifications.clear()
    if (updates.handlesQuit(request)) return
    quitTracker.beforeQuit(
      request,
      () => Promise.allSettled([core.closeCache(), neighbours.beforeQuit()]),
      app.quit,
      () => updates.blocksActions || hasClosedAllWindows || confirmQuit(request.isDemanded),
    )
  })
  app.onWillQuit(() => neighbours.willQuit())
}

function linksAmong(args: readonly string[], scheme: string): readonly string[] {
  return args.filter((argument) => argument.startsWith(`${scheme}:`))
}

/** From a wired core to an open window. */
export async function becomeReady(core: Core): Promise<void> {
  const { platform, identity, session, navigation, streams, updater, neighbours } = core
  const { app, power, network } = platform

  const isSignedIn = () => session.getStatus().state === 'signed_in'
  /** What was open may have been cut without a word. */
  const connectAnew = () => {
    core.dropIdleConnections()
    if (isSignedIn()) streams.reconnect()
  }
  network.onChanged(connectAnew)
  power.onResume(() => {
    connectAnew()
    if (isSignedIn()) neighbours.resumed()
    ignoreFailure(updater.check())
  })
  // The window does not wait for it: the keyring may first ask the person for a password.
  void session.restore()
  if (app.isPackaged) ignoreFailure(app.registerScheme(identity.scheme))
  for (const link of linksAmong(app.arguments, identity.scheme)) navigation.open(link)
  core.becomeReady()
  await core.ensureMainWindow()
  ignoreFailure(core.buildFiles.hold())

  if (!app.hasSwitch('squirrel-firstrun')) ignoreFailure(updater.check())
  const timer = setInterval(() => ignoreFailure(updater.check()), updateCheckInterval).unref()
  app.onWillQuit(() => {
    clearInterval(timer)
    updater.dispose()
  })
}
