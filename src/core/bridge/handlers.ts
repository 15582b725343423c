import type { MainWindow, Platform } from '#platform/contract.ts'
import { isObject, isSafeCount } from '#shared/checks.ts'
import { mainConversation } from '#shared/keys.ts'
import { parseBrowserUrl } from '#shared/web-address.ts'
import type { LocalBrowserBridge } from '../web-views/local-browser-bridge.ts'
import type { BrowserViews } from '../web-views/views.ts'
import type { CacheRegistry } from '../cache/registry.ts'
import { agentLinkFor, parseAgentLink } from '../navigation/agent-link.ts'
import type { NavigationController } from '../navigation/controller.ts'
import type { DesktopNotifications } from '../notifications.ts'
import { checkIntegrationAuthorizationUrl, checkWebPath } from '../service/browser-pages.ts'
import type { ConversationStreams } from '../service/conversation-streams.ts'
import type { RunBridgedRequest } from '../service/request-proxy.ts'
import type { RequestRegistry } from '../service/request-registry.ts'
import type { SessionController } from '../session/controller.ts'
import type { AppUpdater } from '../updates/updater.ts'
import type { AppearanceStore } from '../window/appearance.ts'
import { checkClipboardText } from '../window/shell-rules.ts'
import type { WindowHandlers } from './answer-calls.ts'
import type { SessionSnapshot, StreamFrame } from '#bridge/records.ts'

export interface HandlerCollaborators {
  readonly platform: Pick<Platform, 'clipboard' | 'opener'>
  readonly origin: string
  readonly scheme: string
  readonly session: SessionController
  readonly navigation: NavigationController
  readonly notifications: DesktopNotifications
  readonly requests: RequestRegistry
  readonly runRequest: RunBridgedRequest
  readonly streams: ConversationStreams
  readonly browserViews: BrowserViews
  readonly localBrowser: LocalBrowserBridge
  readonly updater: AppUpdater
  readonly appearance: AppearanceStore
  cache(): CacheRegistry
  mainWindow(): MainWindow | null
  sessionSnapshot(): SessionSnapshot
  sendFrame(frame: StreamFrame): void
  signedOut(): Promise<void>
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

export function createBridgeHandlers(collaborators: HandlerCollaborators): WindowHandlers {
  const { platform, origin, scheme, session, navigation, notifications, requests, runRequest } = collaborators
  const { streams, browserViews, localBrowser, updater, appearance, mainWindow } = collaborators
  const { clipboard, opener } = platform

  function agentLink(agentId: unknown): string {
    const organizationId = session.getCredentials()?.organizationId
    if (!organizationId || !isText(agentId)) throw new Error('Sign in to copy this conversation link')
    const link = agentLinkFor({ organizationId, agentId, conversationId: mainConversation }, scheme)
    if (!parseAgentLink(link, scheme)) throw new Error('Invalid conversation target')
    return link
  }

  return {
    async status() {
      await session.restored()
      return collaborators.sessionSnapshot()
    },
    signIn: () => session.signIn('signin'),
    signUp: () => session.signIn('signup'),
    async signOut() {
      await session.signOut()
      await collaborators.signedOut()
    },

    request: ({ pageId }, request) => {
      const id = isObject(request) && request.requestId !== undefined ? request.requestId : crypto.randomUUID()
      return requests.run(pageId, id as string, (signal) => runRequest(signal, request))
    },
    cancelRequest: ({ pageId }, id) => requests.cancel(pageId, id as string),

    startStream(_, subscription) {
      streams.open(subscription).catch(() => {
        const id = isObject(subscription) ? subscription.id : null
        if (isText(id)) collaborators.sendFrame({ id, type: 'disconnected' })
      })
    },
    stopStream(_, id) {
      if (!isText(id)) throw new Error('Invalid subscription')
      streams.close(id)
    },
    cacheRequest(_, scopeKey, request) {
      if (!isText(scopeKey)) throw new Error('Cache unavailable')
      return collaborators.cache().request(scopeKey, request)
    },

    navigation: () => navigation.getSnapshot(),
    acknowledgeNavigation(_, revision) {
      if (!isSafeCount(revision) || revision === 0) throw new Error('Invalid navigation revision')
      navigation.acknowledge(revision)
    },
    copyAgentLink: (_, agentId) => clipboard.writeText(agentLink(agentId)),
    writeClipboard: (_, text) => clipboard.writeText(checkClipboardText(text)),
    openExternal(_, address) {
      if (!isText(address)) throw new Error('Invalid browser URL')
      return opener.openAddress(parseBrowserUrl(address).href)
    },
    openWebPath: (_, path) => opener.openAddress(checkWebPath(path, origin)),
    openIntegrationAuthorization: (_, argument) =>
      opener.openAddress(
        checkIntegrationAuthorizationUrl(argument, navigation.generation, session.getCredentials() !== null),
      ),

    notifyAgent: (_, notification) => notifications.notify(notification),
    clearNotifications: (_, scope) => notifications.clearScope(scope),

    setWindowTheme: (_, value) => appearance.change(value),
    windowVisibility() {
      const window = mainWindow()
      return window !== null && window.isVisible() && !window.isMinimized()
    },

    appUpdateStatus: () => updater.getStatus(),
    appUpdateCheck: () => updater.check(),
    appUpdateInstall: () => updater.install(),
    appUpdateInstaller: () => updater.downloadInstaller(),

    'browser.mount': (_, request) => browserViews.mount(request),
    'browser.bounds': (_, request) => browserViews.resize(request),
    'browser.navigate': (_, request) => browserViews.navigate(request),
    'browser.command': (_, request) => browserViews.command(request),
    'browser.close': (_, request) => browserViews.unmount(request),
    'localBrowser.shown': (_, id) => localBrowser.shown(id),
  }
}
