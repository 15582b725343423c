import type { CacheAnswer, CacheRequest } from '#shared/cache-protocol.ts'
import { type AgentBrowserEvents, type AgentBrowserOperations, agentBrowserOperations } from './agent-browsers.ts'
import { type DeviceEvents, type DeviceOperations, deviceOperations } from './devices.ts'
import { type LocalAgentEvents, type LocalAgentOperations, localAgentOperations } from './local-agents.ts'
import type {
  AgentNotification,
  AppInfo,
  BridgedRequest,
  BridgedResponse,
  BrowserBounds,
  BrowserCommand,
  BrowserMountRequest,
  BrowserPageState,
  BrowserViewRequest,
  ConversationSubscription,
  LocalBrowserOpenRequest,
  NavigationTarget,
  NotificationScope,
  SessionSnapshot,
  StreamFrame,
  UpdateStatus,
  WindowAppearance,
} from './records.ts'

/**
 * Every operation of the page: its arguments and what the core answers. A name with a point stands for a member of a
 * member: `browser.mount` is `quillmar.browser.mount`.
 */
export interface WindowOperations {
  status(): SessionSnapshot
  signIn(): void
  signUp(): void
  signOut(): void
  request(request: BridgedRequest): BridgedResponse
  cancelRequest(requestId: string): void
  startStream(subscription: ConversationSubscription): void
  stopStream(subscriptionId: string): void
  cacheRequest(scopeKey: string, request: CacheRequest): CacheAnswer
  navigation(): NavigationTarget | null
  acknowledgeNavigation(revision: number): void
  copyAgentLink(agentId: string): void
  writeClipboard(text: string): void
  openExternal(address: string): void
  openWebPath(path: string): void
  openIntegrationAuthorization(authorization: { url: string; generation: number }): void
  notifyAgent(notification: AgentNotification): boolean
  clearNotifications(scope: NotificationScope): void
  setWindowTheme(appearance: WindowAppearance): void
  windowVisibility(): boolean
  appUpdateStatus(): UpdateStatus
  appUpdateCheck(): UpdateStatus
  appUpdateInstall(): UpdateStatus
  appUpdateInstaller(): void
  'browser.mount'(request: BrowserMountRequest): void
  'browser.bounds'(request: BrowserViewRequest & { bounds: BrowserBounds }): void
  'browser.navigate'(request: BrowserViewRequest & { url: string }): void
  'browser.command'(request: BrowserViewRequest & { command: BrowserCommand }): void
  'browser.close'(request: BrowserViewRequest): void
  'localBrowser.shown'(id: string): void
}

/** What some machines and builds cannot do, and then leave out. The page tests for them before it offers them. */
export type OptionalOperations = LocalAgentOperations & DeviceOperations & AgentBrowserOperations

export type BridgeOperations = WindowOperations & OptionalOperations

/** Every event that the core sends, by the name of its subscription on the page. */
export interface BridgeEvents extends LocalAgentEvents, DeviceEvents, AgentBrowserEvents {
  onSession: SessionSnapshot
  onStream: StreamFrame
  onNavigation: NavigationTarget
  onWindowVisibility: boolean
  onAppUpdate: UpdateStatus
  'browser.subscribe': BrowserPageState
  'localBrowser.onOpen': LocalBrowserOpenRequest
  'localBrowser.onClose': { readonly tabId: string }
}

export type OperationName = keyof BridgeOperations
export type EventName = keyof BridgeEvents

/** Spelled out, since the page's script needs the names and types are gone by then. */
const operations: Record<OperationName, true> = {
  status: true,
  signIn: true,
  signUp: true,
  signOut: true,
  request: true,
  cancelRequest: true,
  startStream: true,
  stopStream: true,
  cacheRequest: true,
  navigation: true,
  acknowledgeNavigation: true,
  copyAgentLink: true,
  writeClipboard: true,
  openExternal: true,
  openWebPath: true,
  openIntegrationAuthorization: true,
  notifyAgent: true,
  clearNotifications: true,
  setWindowTheme: true,
  windowVisibility: true,
  appUpdateStatus: true,
  appUpdateCheck: true,
  appUpdateInstall: true,
  appUpdateInstaller: true,
  'browser.mount': true,
  'browser.bounds': true,
  'browser.navigate': true,
  'browser.command': true,
  'browser.close': true,
  'localBrowser.shown': true,
  ...localAgentOperations,
  ...deviceOperations,
  ...agentBrowserOperations,
}

const events: Record<EventName, true> = {
  onSession: true,
  onStream: true,
  onNavigation: true,
  onWindowVisibility: true,
  onAppUpdate: true,
  'browser.subscribe': true,
  'localBrowser.onOpen': true,
  'localBrowser.onClose': true,
  onLocalAgentAnalytics: true,
  onDeviceBackgroundChanged: true,
  'browserEgress.subscribe': true,
}

export const operationNames = Object.keys(operations) as readonly OperationName[]
export const eventNames = Object.keys(events) as readonly EventName[]

type Asked<Operations> = {
  readonly [Name in keyof Operations]: Operations[Name] extends (...args: infer Args) => infer Answer
    ? (...args: Args) => Promise<Answer>
    : never
}

type Subscriptions = {
  readonly [Name in EventName]: (listener: (payload: BridgeEvents[Name]) => void) => () => void
}

type GroupName<Members> = keyof Members extends infer Key
  ? Key extends `${infer Name}.${string}`
    ? Name
    : never
  : never

/** Names with a point as members of a member. */
type Grouped<Members> = {
  readonly [Key in keyof Members as Key extends `${string}.${string}` ? never : Key]: Members[Key]
} & {
  readonly [Name in GroupName<Members>]: {
    readonly [Key in keyof Members as Key extends `${Name}.${infer Member}` ? Member : never]: Members[Key]
  }
}

/** These stand among what every window has, and yet a machine may lack them. */
type OptionalMember = 'notifyAgent' | 'copyAgentLink'

type WindowMembers = Grouped<Asked<Omit<WindowOperations, 'windowVisibility'>> & Subscriptions>

/** The page's global object `quillmar`. */
export type DesktopBridge = Omit<WindowMembers, OptionalMember> &
  Partial<Pick<WindowMembers, OptionalMember>> &
  Partial<Grouped<Asked<OptionalOperations>>> & {
    readonly appInfo: AppInfo
  }
