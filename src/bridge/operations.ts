import type { CacheAnswer, CacheRequest } from '#shared/cache-protocol.ts'
import type {
  AgentNotification,
  AppInfo,
  AppShortcut,
  BridgedRequest,
  BridgedResponse,
  ConversationSubscription,
  NavigationTarget,
  NotificationScope,
  SessionSnapshot,
  StreamFrame,
  UpdateStatus,
  WindowAppearance,
} from './records.ts'

/** Every operation of the page: its arguments and what the core answers. */
export interface BridgeOperations {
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
  openOrganizationApps(): void
  notifyAgent(notification: AgentNotification): boolean
  clearNotifications(scope: NotificationScope): void
  setWindowTheme(appearance: WindowAppearance): void
  windowVisibility(): boolean
  appUpdateStatus(): UpdateStatus
  appUpdateCheck(): UpdateStatus
  appUpdateInstall(): UpdateStatus
  appUpdateInstaller(): void
}

/** Every event that the core sends, by the name of its subscription on the page. */
export interface BridgeEvents {
  onSession: SessionSnapshot
  onStream: StreamFrame
  onNavigation: NavigationTarget
  onWindowVisibility: boolean
  onAppShortcut: AppShortcut
  onAppUpdate: UpdateStatus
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
  openOrganizationApps: true,
  notifyAgent: true,
  clearNotifications: true,
  setWindowTheme: true,
  windowVisibility: true,
  appUpdateStatus: true,
  appUpdateCheck: true,
  appUpdateInstall: true,
  appUpdateInstaller: true,
}

const events: Record<EventName, true> = {
  onSession: true,
  onStream: true,
  onNavigation: true,
  onWindowVisibility: true,
  onAppShortcut: true,
  onAppUpdate: true,
}

export const operationNames = Object.keys(operations) as readonly OperationName[]
export const eventNames = Object.keys(events) as readonly EventName[]

type PageOperations = {
  readonly [Name in Exclude<OperationName, 'windowVisibility'>]: (
    ...args: Parameters<BridgeOperations[Name]>
  ) => Promise<ReturnType<BridgeOperations[Name]>>
}

type PageSubscriptions = {
  readonly [Name in EventName]: (listener: (payload: BridgeEvents[Name]) => void) => () => void
}

/** What a machine cannot do is left out, so the page tests for these before it offers them. */
type OptionalMember = 'notifyAgent' | 'copyAgentLink'

/** The page's global object `quillmar`. */
export type DesktopBridge = Omit<PageOperations, OptionalMember> &
  Partial<Pick<PageOperations, OptionalMember>> &
  PageSubscriptions & { readonly appInfo: AppInfo }
