/** Plain records that cross between the page and the core. */
import type { Channel } from '#shared/channel-identity.ts'

export type SignInStep = 'preparation' | 'connection' | 'browser' | 'approval' | 'storage'

export type SessionStatus =
  /** `isExpired`: the service accepts the sign-in no longer. */
  | { readonly state: 'signed_out'; readonly isExpired?: true }
  | { readonly state: 'signing_in' }
  | { readonly state: 'signed_in'; readonly userId: string; readonly organizationId: string | null }
  | { readonly state: 'error'; readonly message: string; readonly step?: SignInStep }

/** The status as the page sees it; the generation tells answers of an older sign-in apart. */
export type SessionSnapshot = SessionStatus & { readonly navigationGeneration: number }

export interface BridgedRequest {
  readonly path: string
  readonly method: 'GET' | 'POST' | 'PATCH' | 'PUT' | 'DELETE'
  readonly body?: string
  readonly bytes?: Uint8Array
  readonly headers?: Readonly<Record<string, string>>
  readonly responseType?: 'relay-file'
  readonly requestId?: string
}

export interface BridgedResponse {
  readonly status: number
  readonly headers: Readonly<Record<string, string>>
  readonly body: Uint8Array<ArrayBuffer>
  readonly filename?: string
}

export interface ConversationSubscription {
  readonly id: string
  readonly agentId: string
  readonly conversationId: string
}

/** An event of the stream; `disconnected` without data is its end. */
export interface StreamFrame {
  readonly id: string
  readonly type: string
  readonly data?: string
}

export interface ConversationTarget {
  readonly organizationId: string
  readonly agentId: string
  readonly conversationId: 'main'
}

export interface NavigationTarget {
  readonly revision: number
  readonly sessionGeneration: number
  readonly target?: ConversationTarget
  readonly error?: string
}

export interface AgentNotification {
  readonly userId: string
  readonly organizationId: string
  readonly agentId: string
  readonly messageId: string
  readonly title: string
  readonly body: string
}

export interface NotificationScope {
  readonly userId: string
  readonly organizationId: string
  readonly agentId?: string
}

/** In the pixels of the window's own page. */
export interface BrowserBounds {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** Names one web page in the window, for the sign-in that opened it. */
export interface BrowserViewRequest {
  /** Of its tab: a UUID. */
  readonly id: string
  readonly generation: number
}

export interface BrowserMountRequest extends BrowserViewRequest {
  readonly url: string
  readonly bounds: BrowserBounds
  /** Both or neither: a Local conversation and the opening of its browser. */
  readonly localThreadId?: string | undefined
  readonly localOpening?: string | undefined
}

/** `focus`: the page gets the keys, unless something else in the window has them by then. */
export type BrowserCommand = 'back' | 'forward' | 'reload' | 'stop' | 'devtools' | 'focus'

export interface BrowserPage {
  readonly url: string
  readonly title: string
  readonly loading: boolean
  readonly canGoBack: boolean
  readonly canGoForward: boolean
  /** A sentence for the person. */
  readonly error: string | null
}

export interface BrowserPageState {
  readonly id: string
  readonly page: BrowserPage
}

/** An agent asks the window to show a page on this computer. */
export interface LocalBrowserOpenRequest {
  /** For the acknowledgement. */
  readonly id: string
  readonly tabId: string
  readonly url: string
  readonly agentId: string
  readonly agentName: string
  readonly conversationId: string
}

export type AppearanceMode = 'system' | 'light' | 'dark'

export interface WindowAppearance {
  readonly mode: AppearanceMode
  readonly background: string
  readonly foreground: string
  readonly titleBar: string
  readonly translucent: boolean
}

export type AppShortcut = 'command-menu' | 'toggle-sidebar'

export type UpdateState =
  | 'disabled'
  | 'idle'
  | 'installer-required'
  | 'checking'
  | 'available'
  | 'downloading'
  | 'preparing'
  | 'ready'
  | 'current'
  | 'error'

export interface UpdateStatus {
  readonly state: UpdateState
  readonly currentVersion: string
  readonly availableVersion?: string
  readonly installerAvailable?: boolean
  readonly receivedBytes?: number
  readonly totalBytes?: number
  readonly message?: string
}

export interface AppInfo {
  readonly name: string
  readonly channel: Channel
  readonly platform: string
  readonly apiOrigin?: string
  readonly voiceOrigin?: string
}
