import type { DesktopBridge } from '#bridge/operations.ts'
import type { Clock } from '#shared/clock.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import type { ApiClient } from '../api/api-client.ts'
import type { ConversationUsage } from '../api/conversation-usage.ts'
import type { DraftRecord } from '../cache/rows.ts'
import type { WorkspaceCache } from '../cache/types.ts'
import type { ConversationClient } from '../conversation/types.ts'
import type { UsageStore } from '../conversation/usage-store.ts'
import type { PendingInput, RunReceipt } from '../delivery/types.ts'
import { emptyWorkspace, settleSnapshot } from './snapshot.ts'
import type { WorkspaceController, WorkspaceControllerOptions, WorkspaceSnapshot } from './types.ts'
import { createViewHistory, type ViewHistory } from './view-history.ts'

type OptionalOperation =
  | 'cancelRequest'
  | 'cacheRequest'
  | 'startStream'
  | 'stopStream'
  | 'onStream'
  | 'notifyAgent'
  | 'signUp'

type RequiredOperation =
  | 'request'
  | 'status'
  | 'onSession'
  | 'signIn'
  | 'signOut'
  | 'navigation'
  | 'onNavigation'
  | 'acknowledgeNavigation'
  | 'clearNotifications'

/** What the controller needs of the core. */
export type WorkspaceBridge = Pick<DesktopBridge, RequiredOperation> & Partial<Pick<DesktopBridge, OptionalOperation>>

export interface AcceptedInput {
  readonly receipt: RunReceipt
  readonly at: number
}

/** What lives and ends with the conversation on the screen. */
export interface OpenConversation {
  readonly client: ConversationClient
  readonly usage: UsageStore<ConversationUsage>
  /** Aborted when the conversation closes. */
  readonly signal: AbortSignal
  /** When the event stream last showed life; 0 while it is not live. */
  lastLiveAt: number
  failedRefreshes: number
  /** The agent's computer was told to get ready. */
  isWarm: boolean
  /** The message that waited here when the conversation opened, until it is sent again. */
  restoredKey: string | null
  close(): void
}

export interface BackgroundSync {
  /** Another agent or screen is visible. */
  viewChanged(): void
  /** Settles when nothing of it runs any more. */
  stop(): Promise<void>
}

/**
 * What the modules of the controller share. Whoever waits notes `selection` (or `session`) before and drops its result
 * when the number has moved: another agent, another sign-in or another cache has taken the place of the old one.
 */
export interface ControllerState {
  readonly bridge: WorkspaceBridge
  readonly api: ApiClient
  readonly options: WorkspaceControllerOptions
  readonly deliveryClock: Clock
  readonly history: ViewHistory
  selection: number
  session: number
  isDisposed: boolean
  cache: WorkspaceCache | null
  sync: BackgroundSync | null
  /** While the stored drafts cannot be read: what is written meanwhile, by its id. Null once they are. */
  unjoinedDrafts: Map<string, DraftRecord> | null
  /** Settles when the last selection of an agent has ended. */
  selecting: Promise<void>
  /** Settles when every cache of before is closed. */
  retired: Promise<void>
  /** The hosted agent whose conversation is open. */
  agentId: string | null
  conversation: OpenConversation | null
  /** The message that is kept until the service confirms it. */
  held: PendingInput | null
  /** The key of that message while it is being delivered. */
  deliveringKey: string | null
  accepted: AcceptedInput | null
  stopFallback: (() => void) | null
  planAction: AbortController | null
  /** Something covers the conversation. */
  isObscured: boolean

  getSnapshot(): WorkspaceSnapshot
  /** The only way to change the snapshot. Without a patch, what follows from the state is brought up to date. */
  publish(patch?: Partial<WorkspaceSnapshot>, scope?: 'all' | 'composer'): void
}

type SnapshotAccess = Pick<WorkspaceController, 'getSnapshot' | 'getShellSnapshot' | 'subscribe' | 'subscribeShell'>

export function createControllerState(
  collaborators: Pick<ControllerState, 'bridge' | 'api' | 'options' | 'deliveryClock'>,
): { readonly state: ControllerState; readonly access: SnapshotAccess } {
  const history = createViewHistory()
  const full = createSnapshotStore(emptyWorkspace)
  const shell = createSnapshotStore(emptyWorkspace)

  const state: ControllerState = {
    ...collaborators,
    history,
    selection: 0,
    session: 0,
    isDisposed: false,
    cache: null,
    sync: null,
    unjoinedDrafts: null,
    selecting: Promise.resolve(),
    retired: Promise.resolve(),
    agentId: null,
    conversation: null,
    held: null,
    deliveringKey: null,
    accepted: null,
    stopFallback: null,
    planAction: null,
    isObscured: false,
    getSnapshot: full.getSnapshot,
    publish(patch = {}, scope = 'all') {
      if (state.isDisposed) return
      const next = { ...full.getSnapshot(), ...patch }
      if (!next.localAgentsEnabled && next.localAgentId !== null) history.forget(next.localAgentId, 'local')
      full.set(
        settleSnapshot(next, {
          agentId: state.agentId,
          held: state.held,
          isDelivering: state.deliveringKey !== null,
          canGoBack: history.canMove(-1),
          canGoForward: history.canMove(1),
        }),
      )
      // A listener may have published again, and the shell must not fall behind that.
      if (scope === 'all') shell.set(full.getSnapshot())
    },
  }
  return {
    state,
    access: {
      getSnapshot: full.getSnapshot,
      subscribe: full.subscribe,
      getShellSnapshot: shell.getSnapshot,
      subscribeShell: shell.subscribe,
    },
  }
}
