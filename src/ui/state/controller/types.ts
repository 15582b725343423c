import type { SessionStatus } from '#bridge/records.ts'
import type { Clock } from '#shared/clock.ts'
import type { Attachment } from '../api/attachments.ts'
import type { ComposerSuggestion, VoiceSession } from '../api/clients/inputs.ts'
import type { ConversationUsage } from '../api/conversation-usage.ts'
import type { AgentsPage, Me } from '../api/records.ts'
import type { CachePersistence, WorkspaceCache } from '../cache/types.ts'
import type { ConversationClient, ConversationView } from '../conversation/types.ts'
import type { UsageState } from '../conversation/usage-store.ts'
import type { BrowserContext, ModelPolicy, PlanRejection, Speed } from '../delivery/types.ts'
import type { TrackSendTiming } from './send-timing.ts'

/** What the person has in the composer of a conversation. */
export interface ComposerValues {
  readonly text: string
  readonly attachments: readonly Attachment[]
  readonly modelPolicy?: ModelPolicy | undefined
  readonly speed?: Speed | undefined
}

/** A thread of a hosted agent that runs on this computer. */
export interface HostedCodexThread {
  readonly id: string
}

export interface HostedCodexDescriptor {
  readonly creating: boolean
  readonly thread: HostedCodexThread | null
}

export interface HostedCodexView extends HostedCodexDescriptor {
  readonly orletId: string
  readonly conversationId: string
}

/** Everything that the screens show. A published snapshot never changes. */
export interface WorkspaceSnapshot extends ComposerValues {
  /** Without `navigationGeneration`, the core has not told of a session yet. */
  readonly session: SessionStatus & { readonly navigationGeneration?: number }
  readonly me: Me | null
  /** The organization whose workspace is shown; null until its cache is there. */
  readonly organizationId: string | null
  readonly data: WorkspaceCache | null
  readonly page: AgentsPage | null
  /** The open conversation of the selected agent. */
  readonly conversationId: string
  /** The conversation with the whole texts of its messages; the client reveals them gradually. */
  readonly conversation: ConversationView | null
  /** The selection has no page yet, or a message is between its start and its receipt. */
  readonly pending: boolean
  /** A message is kept until the service confirms it. */
  readonly pendingOperation: boolean
  /** That message is being delivered now. */
  readonly sending: boolean
  /** That message, while it waits for the person to retry. */
  readonly held: { readonly text: string; readonly attachments: readonly Attachment[] } | null
  readonly error: string | null
  /** The conversation could not be refreshed for a while. */
  readonly stale: boolean
  /** The agent's computer starts, and there is nothing to read yet. */
  readonly starting: boolean
  readonly planRejection: PlanRejection | null
  readonly loadingOlder: boolean
  readonly olderError: string | null
  readonly usage: UsageState<ConversationUsage> | null
  readonly deletionCleanupPending: boolean
  readonly deletionCleanupError: string | null
  readonly creating: boolean
  /** The agent being created is to live on this computer. */
  readonly localCreation: boolean
  readonly localAgentsEnabled: boolean
  readonly localAgentId: string | null
  /** A local agent, or the creation of one, fills the centre. */
  readonly localSurface: boolean
  readonly hostedCodex: HostedCodexView | null
  readonly storeOpen: boolean
  readonly missionControlOpen: boolean
  readonly appsOpen: boolean
  /** The person came for what the agent asks, and has not seen it yet. */
  readonly seeksRequest: boolean
  readonly canGoBack: boolean
  readonly canGoForward: boolean
}

export interface SelectAgentOptions {
  /** Leaves the creation of an agent open. */
  readonly keepCreationOpen?: boolean
  /** Leaves whatever fills the centre: it is not the person who selects. */
  readonly keepScreens?: boolean
  /** Else the one that was last open. */
  readonly conversationId?: string
  readonly recordHistory?: boolean
  /** Opens the conversation at the request that waits, and not at its end. */
  readonly seeksRequest?: boolean
}

export interface WorkspaceController {
  getSnapshot(): WorkspaceSnapshot
  /** Replaced only by changes outside the composer, so that a layout does not follow each key. */
  getShellSnapshot(): WorkspaceSnapshot
  subscribe(listener: () => void): () => void
  subscribeShell(listener: () => void): () => void
  /** The live client of the open conversation. */
  conversationClient(): ConversationClient | null

  start(): Promise<void>
  dispose(): Promise<void>
  /** Reads the open conversation again, now. */
  refresh(): Promise<void>

  /** Without an agent, the service chooses. Failures show in `error`. */
  selectAgent(agentId?: string | null, options?: SelectAgentOptions): Promise<void>
  /** Throws when the conversation does not open. `result` is added to its composer. */
  selectConversation(conversationId: string, result?: string): Promise<void>
  loadOlder(): Promise<void>
  deleteAgent(agentId: string, expectedVersion: number): Promise<void>
  retryDeletionCleanup(): Promise<void>
  goBack(): void
  goForward(): void

  /** The request is in view, or the person goes on without it. */
  endRequestSearch(): void
  /** Whether something covers the conversation. */
  setConversationObscured(isObscured: boolean): void
  selectLocalAgent(agentId: string, recordHistory?: boolean): void
  forgetLocalAgent(agentId: string): void
  showHostedCodex(agentId: string, descriptor?: HostedCodexDescriptor | null): void
  showCreation(local?: boolean): void
  setLocalCreation(local: boolean): void
  closeCreation(): void
  setStoreOpen(open: boolean): void
  setMissionControlOpen(open: boolean): void
  setAppsOpen(open: boolean): void

  /** Ignored unless it concerns the open conversation, whose id is the default. */
  setComposer(agentId: string, update: (values: ComposerValues) => ComposerValues, conversationId?: string): void
  setText(text: string): void
  /**
   * For what was written before the page stood. Its conversation may be another than the open one, or its composer locked.
   * True when it is the open one.
   */
  writeDraft(id: string, update: (text: string) => string): boolean
  flushDraft(): Promise<void>
  /**
   * True once the service has confirmed the message. Without `text` the composer is sent, or a held message again. A
   * failed delivery shows in `error`; only a message that cannot be sent as it is rejects.
   */
  send(
    text?: string | null,
    agentId?: string | null,
    conversationId?: string | null,
    browserContext?: BrowserContext | null,
  ): Promise<boolean>
  /** Asks on behalf of a voice call, and gives the JSON text that the call's tool gets. */
  callRequest(
    agentId: string,
    text: string,
    signal: AbortSignal,
    conversationId?: string | null,
    browserContext?: BrowserContext | null,
  ): Promise<string>
  commands(agentId: string, signal: AbortSignal, kind: string, query?: string): Promise<readonly ComposerSuggestion[]>
  transcriptionSession(agentId: string, signal: AbortSignal): Promise<VoiceSession>
  callSession(agentId: string, signal: AbortSignal): Promise<VoiceSession>
  refreshUsage(): void
  closeUsage(): void

  usePlatformBilling(): Promise<void>
  reconnectPlan(): Promise<void>
  /** Takes the plan card away, when it still shows this rejection. */
  settlePlanRejection(rejection: PlanRejection | null): void

  signIn(): Promise<void>
  signUp(): Promise<void>
  signOut(): Promise<void>
}

/** Tells whether the person looks at the page. */
export interface ActivityRuntime {
  isForeground(): boolean
  onFocus(callback: () => void): () => void
}

export interface WorkspaceControllerOptions {
  /** Where the cache of a scope is kept; by default in the core, if the bridge offers that. */
  readonly persistence?: (scopeKey: string) => CachePersistence
  /** Settles when the page has nothing more urgent to do, such as drawing. The rest of a start waits for it. */
  readonly whenIdle?: () => Promise<void>
  readonly syncRuntime?: { every(callback: () => void, ms: number): () => void }
  readonly activityRuntime?: ActivityRuntime
  readonly deliveryRuntime?: Clock
  readonly trackSendTiming?: TrackSendTiming
}
