import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { operationNames } from '#bridge/operations.ts'
import type { SessionSnapshot, SessionStatus, StreamFrame } from '#bridge/records.ts'
import type { MainWindow, Platform } from '#platform/contract.ts'
import { pause } from '#shared/clock.ts'
import { parseArtefactLink } from '#shared/web/artefact-link.ts'
import { singleFlight } from '#shared/single-flight.ts'
import { answerCalls, type BridgeHandlers } from './bridge/answer-calls.ts'
import { createBridgeHandlers } from './bridge/handlers.ts'
import { composeBrowserOperations } from './browser/compose.ts'
import { composeBrowserEgress } from './browser/egress/compose.ts'
import { openArtefactViewer } from './web-views/artefact-viewer.ts'
import { createLocalBrowserBridge } from './web-views/local-browser-bridge.ts'
import { createBrowserViews } from './web-views/views.ts'
import { type BuildPaths, openBuildFiles } from './build-files.ts'
import { type CacheRegistry, createCacheRegistry } from './cache/registry.ts'
import { ignoreFailure } from './ignore-failure.ts'
import { composeDevice } from './device/compose.ts'
import { composeLocalAgents } from './local-agents/compose.ts'
import { agentLinkFor } from './navigation/agent-link.ts'
import { createNavigationController } from './navigation/controller.ts'
import { type CoreServices, joinNeighbours, type Neighbour } from './neighbours.ts'
import { createDesktopNotifications } from './notifications.ts'
import { sendPageEvent } from './page-events.ts'
import { createQuitTracker } from './quit-tracker.ts'
import { createConversationStreams } from './service/conversation-streams.ts'
import { createHttpClient } from './service/http-client.ts'
import { withPlatformHeader } from './service/platform-fetch.ts'
import { createProxyFinder } from './service/proxies.ts'
import { createRequestProxy } from './service/request-proxy.ts'
import { createRequestRegistry } from './service/request-registry.ts'
import { createServiceClient } from './service/service-client.ts'
import { createSocketOpener } from './service/service-socket.ts'
import { openSiteAccessSession, parseSiteAccessStart } from './service/site-access.ts'
import { followSessionChange } from './session-change.ts'
import { createSessionController } from './session/controller.ts'
import { checkSignInDestination, createSignInApi } from './session/sign-in-api.ts'
import { createStoredSession } from './session/stored-session.ts'
import type { ApplicationSetup } from './setup/application-setup.ts'
import { createToast } from './toast.ts'
import { createUpdateCoordinator } from './updates/coordinator.ts'
import { createUpdateDownloadBridge } from './updates/download-bridge.ts'
import { installerUrl, updatePlatformFor } from './updates/feed.ts'
import { createUpdateLog } from './updates/log.ts'
import { createAppUpdater } from './updates/updater.ts'
import { createAppearanceStore } from './window/appearance.ts'
import { createLastViewStore } from './window/last-view.ts'
import { createMainWindow } from './window/main-window.ts'
import { linkContextMenu } from './window/shell-rules.ts'

/** A notification server that needs longer is taken to be there, and asked again for each notification. */
const notifierLimitMs = 500

/** Groups of services that know each other only through the core. */
const composeNeighbours: readonly ((services: CoreServices) => Neighbour)[] = [
  composeLocalAgents,
  composeDevice,
  composeBrowserOperations,
  composeBrowserEgress,
]

export type Core = ReturnType<typeof composeCore>

/** Builds every service once and wires them to each other. */
export function composeCore(
  platform: Platform,
  { identity, protection, origin, voiceOrigin }: ApplicationSetup,
  paths: BuildPaths,
) {
  const { app } = platform
  const userData = app.folder('userData')
  const buildFiles = openBuildFiles(paths, join(userData, 'shipped-runtime'))
  const requests = createRequestRegistry()
  const findProxy = createProxyFinder(process.env, platform.network)
  const { fetch: httpFetch, dropIdleConnections } = createHttpClient(findProxy)
  const platformFetch = withPlatformHeader(origin, httpFetch)
  const client = createServiceClient(origin, platformFetch)
  const quitTracker = createQuitTracker()
  const appearance = createAppearanceStore()
  let mainWindow: MainWindow | null = null

  /** Nobody hears it while no window is open. */
  const tellPage: CoreServices['tellPage'] = (event, payload) => {
    if (mainWindow) sendPageEvent(mainWindow.page, event, payload)
  }
  const sendFrame = (frame: StreamFrame) => tellPage('onStream', frame)

  const session = createSessionController({
    storage: createStoredSession({ file: join(userData, 'session.bin'), origin, protection }),
    api: createSignInApi(client, identity),
    openBrowser: async (address) => platform.opener.openAddress(checkSignInDestination(address, origin)),
    delay: pause,
    now: () => performance.now(),
    changed: sessionChanged,
    beforeChange() {
      if (updates.blocksActions) throw new Error('Wait for the desktop update to finish before signing out')
      neighbours.beforeSessionChange()
    },
    async beforeClear() {
      await lastView.forget()
      await neighbours.beforeSessionClear()
    },
  })
  const credentials = session.getCredentials

  const navigation = createNavigationController({
    scheme: identity.scheme,
    credentials,
    changed(target) {
      tellPage('onNavigation', target)
    },
  })
  const sessionSnapshot = (): SessionSnapshot => ({
    ...session.getStatus(),
    navigationGeneration: navigation.generation,
  })

  const notifications = createDesktopNotifications({
    credentials,
    supported: platform.notifier.isSupported,
    focused: () => mainWindow?.isFocused() ?? false,
    toast: (title, body) => createToast(platform.notifier, title, body),
    open: (target) => openDeepLink(agentLinkFor(target, identity.scheme)),
  })

  const streams = createConversationStreams({
    origin,
    credentials,
    fetch: platformFetch,
    emit: sendFrame,
    unauthorized: session.expire,
  })

  const openCache = (): CacheRegistry =>
    createCacheRegistry({
      directory: join(userData, 'cache'),
      origin,
      credentials,
      workerScript: buildFiles.cacheWorker,
    })
  let cache = openCache()
  const lastView = createLastViewStore({
    pageFolder: buildFiles.page,
    credentials,
    restored: session.restored,
    cache: () => cache,
    isElsewhere: () => navigation.getSnapshot() !== null,
  })

  const updates = createUpdateCoordinator({
    async prepare() {
      await neighbours.prepareUpdate()
      await cache.close()
    },
    async recover() {
      await cache.close()
      cache = openCache()
      await neighbours.recoverUpdate()
    },
  })
  const isWindows = app.platform === 'win32'
  const updater = createAppUpdater({
    platform: updatePlatformFor(app.platform),
    version: app.version,
    supported: identity.updates && app.isPackaged && platform.updateFramework.isSupported,
    installed: !isWindows || existsSync(join(dirname(app.interpreter), '..', 'Update.exe')),
    openInstaller: isWindows ? () => platform.opener.openAddress(installerUrl()) : undefined,
    download: app.platform === 'darwin' ? createUpdateDownloadBridge(httpFetch) : undefined,
    record: createUpdateLog(app.folder('logs')),
    async beforeRestart() {
      // Else a restart could leave a computer half removed.
      neighbours.beforeSessionChange()
      await updates.beforeRestart()
    },
    restartFailed: updates.restartFailed,
    native: platform.updateFramework,
    fetch: platformFetch,
    changed(status) {
      tellPage('onAppUpdate', status)
    },
    now: () => performance.now(),
  })

  const browserViews = createBrowserViews({
    webViews: platform.webViews,
    // The command menu opens from everywhere.
    windowKeys: [app.platform === 'darwin' ? 'Meta+k' : 'Control+k'],
    window: () => mainWindow,
    identity() {
      const { userId, organizationId } = credentials() ?? {}
      return userId && organizationId ? { userId, organizationId, generation: navigation.generation } : null
    },
    linkMenu: (address) =>
      linkContextMenu(address, {
        open: (link) => ignoreFailure(platform.opener.openAddress(link)),
        copy: (link) => ignoreFailure(platform.clipboard.writeText(link)),
      }),
    changed(state) {
      tellPage('browser.subscribe', state)
    },
    siteAccessStart: (address) => parseSiteAccessStart(address, origin),
    openSite: (host, view) =>
      openSiteAccessSession({ client, credentials, host, store: view.storeCookie, now: Date.now }),
    openArtefact(address, view, stillCurrent) {
      const target = parseArtefactLink(address, origin)
      return (
        target &&
        openArtefactViewer({
          client,
          credentials,
          target,
          address,
          stillCurrent,
          store: view.storeCookie,
          now: Date.now,
        })
      )
    },
    now: Date.now,
  })
  const localBrowser = createLocalBrowserBridge({
    open(request) {
      tellPage('localBrowser.onOpen', request)
      return mainWindow !== null
    },
    closeTab(tabId) {
      tellPage('localBrowser.onClose', { tabId })
    },
    reveal: revealMainWindow,
  })

  function sessionChanged(status: SessionStatus): void {
    followSessionChange(status, {
      ...neighbours.sessionSteps,
      setBackgroundThrottling: (on) => mainWindow?.setBackgroundThrottling(on),
      closeStreams: () => streams.close(),
      closeBrowserViews() {
        browserViews.close()
        localBrowser.close()
        // What ran for this person must be out of the next one's reach.
        ignoreFailure(platform.webViews.release())
      },
      resetNotifications: notifications.sessionChanged,
      announce: () =>
        navigation.sessionChanged(() => {
          tellPage('onSession', sessionSnapshot())
        }),
    })
  }

  const services: CoreServices = {
    platform,
    identity,
    protection,
    origin,
    runtime: buildFiles.runtime,
    fetch: platformFetch,
    client,
    openSocket: createSocketOpener(findProxy),
    findProxy,
    browserViews,
    localBrowser,
    credentials,
    generation: () => navigation.generation,
    ownDevice: () => neighbours.ownDevice(),
    mainWindow: () => mainWindow,
    tellPage,
    lentDevice: () => neighbours.lentDevice(),
    lendingChanged: () => neighbours.lendingChanged(),
    track: (work) => void quitTracker.track(work),
    isLeaving: () => quitTracker.isQuitting || updates.blocksActions,
  }
  const neighbours = joinNeighbours(composeNeighbours.map((compose) => compose(services)))

  const windowHandlers = createBridgeHandlers({
    platform,
    origin,
    scheme: identity.scheme,
    session,
    navigation,
    notifications,
    requests,
    runRequest: createRequestProxy({
      origin,
      credentials,
      signOut: session.expire,
      platformFetch,
      httpFetch,
      isPackaged: app.isPackaged,
      stageDeliveryPolicy: neighbours.stageDeliveryPolicy,
      observeDeliveryPolicy: neighbours.observeDeliveryPolicy,
    }),
    streams,
    browserViews,
    localBrowser,
    updater,
    appearance,
    cache: () => cache,
    mainWindow: () => mainWindow,
    sessionSnapshot,
    sendFrame,
    signedOut: neighbours.signedOut,
  })

  const handlers: BridgeHandlers = { ...windowHandlers, ...neighbours.handlers }

  const openMainWindow = singleFlight(async () => {
    lastView.prepare()
    // The page learns only once what this machine can do. Usually known long before the browser is there.
    const canNotify = await Promise.race([platform.notifier.isSupported(), pause(notifierLimitMs).then(() => true)])
    await createMainWindow({
      platform,
      identity,
      apiOrigin: origin,
      voiceOrigin,
      pageFolder: buildFiles.page,
      operations: operationNames.filter((name) => name in handlers && (canNotify || name !== 'notifyAgent')),
      appearance,
      lastView,
      hasOrganization: () => Boolean(credentials()?.organizationId),
      opened(window) {
        mainWindow = window
        answerCalls(window.page, handlers)
      },
      closed(window) {
        if (mainWindow === window) mainWindow = null
      },
      closePageWork() {
        streams.close()
        browserViews.close()
        neighbours.closePageWork()
      },
      forgetRequests: requests.forget,
      connectDevice: neighbours.connectDevice,
      disconnectDevice: neighbours.disconnectDevice,
      track: quitTracker.track,
    })
  })
  const ensureMainWindow = async () => {
    if (!mainWindow) await openMainWindow()
  }

  let isReady = false
  /** Brings the window forward, and back when it was minimised. */
  async function revealMainWindow(): Promise<void> {
    if (!isReady) return
    await ensureMainWindow()
    const window = mainWindow
    if (!window) return
    if (window.isMinimized()) await window.restore()
    await window.show()
    await window.focus()
  }

  function openDeepLink(link: string): void {
    if (navigation.open(link)) ignoreFailure(revealMainWindow())
  }

  return {
    platform,
    identity,
    neighbours,
    session,
    navigation,
    notifications,
    streams,
    browserViews,
    localBrowser,
    updates,
    updater,
    quitTracker,
    closeCache: () => cache.close(),
    dropIdleConnections,
    buildFiles,
    ensureMainWindow,
    revealMainWindow,
    /** False while the page has something to finish, or to ask. */
    canLeaveWindow: async () => (await mainWindow?.canLeave()) ?? true,
    isWindowClosing: () => mainWindow?.isDestroyed() ?? false,
    openDeepLink,
    /** From now on links and further starts may open the window. */
    becomeReady: () => void (isReady = true),
  }
}
