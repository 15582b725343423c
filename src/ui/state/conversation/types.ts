import type { JsonObject } from '#shared/checks.ts'
import type { Clock } from '#shared/clock.ts'
import type { ConversationMessage } from '#shared/records/message.ts'
import type { ReadableStore } from '#shared/snapshot-store.ts'
import type {
  ConversationRecord,
  ConversationRun,
  DeviceActivity,
  ImageGeneration,
  PendingQuestion,
} from '../api/conversation-record.ts'
import type { LocalImage } from '../delivery/input-attachments.ts'
import type { DeliveryReceipt, PendingInput, RunReceipt } from '../delivery/types.ts'
import type { WorkflowProposalApi, WorkflowProposalStore } from './proposal-store.ts'

export type {
  ConversationModel,
  ConversationRecord,
  ConversationRun,
  ConversationThread,
  DeviceActivity,
  ImageGeneration,
  PendingQuestion,
  StopNotice,
  ThreadExecution,
} from '../api/conversation-record.ts'

/** `accepted` and `running` are active, `unknown` means that the outcome is not known, the others are final. */
export type RunStatus = 'accepted' | 'running' | 'completed' | 'failed' | 'cancelled' | 'unknown'

/** How a run ended. */
export interface RunResult {
  readonly run_id: string
  readonly status: string
  readonly error?: string | null
  readonly text: string
}

export interface WorkflowDraft {
  readonly run_id: string
  readonly tool_call_id: string
  readonly draft: {
    readonly definition: JsonObject
    readonly pipeline_checkpoints: JsonObject
    readonly pipeline_commands: JsonObject
  }
}

/** A row of the transcript: a message of the service, or one that exists on this client only. */
export interface PresentedMessage extends ConversationMessage {
  /** The service's id, by which the images of the message are fetched. */
  readonly nativeId?: string
  readonly revealText?: boolean
  readonly sending?: boolean
  readonly streaming?: boolean
  /** When it began by the clock of this computer: an answer that streams has no `created_at` yet. */
  readonly startedAt?: number
  /** The run stopped reporting. */
  readonly interrupted?: boolean
  readonly localImages?: readonly LocalImage[]
}

export type ConnectionState = 'connecting' | 'connected' | 'reconnecting' | 'updating'

export type BrowserRequest =
  | { readonly id: string; readonly url: string; readonly target: 'local' }
  | { readonly id: string; readonly target: 'agent' }

export interface UiAction {
  readonly id: string
  readonly action: JsonObject
}

export interface ConversationView {
  /** The latest record with all loaded messages. */
  readonly conversation: ConversationRecord
  /** The rows in their order, new text appearing gradually. */
  readonly messages: readonly PresentedMessage[]
  readonly canSend: boolean
  readonly submitting: boolean
  readonly active: boolean
  readonly connection: ConnectionState
  readonly error: string | null
  readonly browser: BrowserRequest | null
  readonly uiAction: UiAction | null
  readonly deviceActivities: readonly DeviceActivity[]
  readonly imageGenerations: readonly ImageGeneration[]
  readonly reasoning: string | null
  readonly workflowDraft: WorkflowDraft | null
}

/** For what stands around the transcript: it keeps its identity while only text streams. */
export interface ConversationControlView extends Omit<
  ConversationView,
  'messages' | 'deviceActivities' | 'imageGenerations'
> {
  readonly messageCount: number
}

type ForConversation<Kind extends string, Fields> = { readonly type: Kind; readonly conversation_id: string } & Fields

/** A checked event of the conversation's stream. */
export type AgentEvent =
  | ForConversation<'snapshot', ConversationRecord>
  | ForConversation<
      'delta',
      {
        readonly run_id: string
        readonly seq: number
        readonly delta_text: string
        /** The whole text so far. */
        readonly text?: string
        readonly replace?: boolean
        readonly message_id?: string
      }
    >
  | ForConversation<'message', { readonly message: ConversationMessage; readonly run_id?: string }>
  | ForConversation<'run', ConversationRun>
  | ForConversation<'browser', { readonly id: string; readonly url: string }>
  | ForConversation<'agent_browser', { readonly id: string }>
  | ForConversation<'ui_action', UiAction>
  | ForConversation<'device', { readonly activity: DeviceActivity }>
  | ForConversation<'image_generation', ImageGeneration>
  | ForConversation<'reasoning', { readonly run_id: string; readonly title: string }>
  | ForConversation<'workflow_draft', WorkflowDraft>
  | ForConversation<'question', { readonly pending_question: PendingQuestion | null }>
  | {
      readonly type: 'error'
      readonly message: string
      readonly code?: string
      readonly recovery_code?: string
      readonly conversation_id?: string
    }

export type AgentEventOf<Kind extends AgentEvent['type']> = Extract<AgentEvent, { type: Kind }>

export interface ConversationClientOptions {
  readonly runtime?: Clock
  /** Paces the text that appears gradually; `runtime` by default. */
  readonly revealClock?: Clock
  /** The receipt of the last delivered input, and when it came. */
  readonly accepted?: RunReceipt | null
  readonly acceptedAt?: number | null
  /** Whether new text appears gradually; asked at every step. */
  readonly animateText?: () => boolean
  /** Streamed text is published at most this often. */
  readonly deltaPublishIntervalMs?: number
  /** A past conversation that can only be read. */
  readonly historical?: boolean
}

export interface ConversationClient extends ReadableStore<ConversationView> {
  getControlSnapshot(): ConversationControlView
  /** The rows in their order with their whole text. */
  getCanonicalMessages(): readonly PresentedMessage[]
  /** The latest record with what came since: what the cache keeps. */
  getRecentConversation(): ConversationRecord
  workflowProposal(
    api: WorkflowProposalApi,
    organizationId: string,
    agentId: string,
    proposalId: string,
    isVisible?: () => boolean,
  ): WorkflowProposalStore
  /** Like `subscribe`, without the steps of text that appears gradually. */
  subscribeCheckpoints(listener: () => void): () => void
  runResult(runId: string): RunResult | null
  event(event: AgentEvent): void
  /** Whether the service has told how the conversation stands. The first record may be from the cache. */
  isUpToDate(): boolean
  /** Counts the messages that came by themselves. */
  arrivals(): number
  /** Takes in a record that the caller has read, with the `arrivals` from before: it may lack what came meanwhile. */
  snapshot(record: ConversationRecord, arrivals?: number): void
  /** After a long absence the latest page may not reach what was loaded before. Older pages close the gap. */
  hasGap(): boolean
  /** False when the page does not continue what is loaded. */
  prependHistory(page: ConversationRecord, cursor: string): boolean
  connection(state: ConnectionState): void
  /** Shows an input as being sent; null when another is, or when nothing may be sent. */
  submitting(input: PendingInput): PendingInput | null
  waiting(receipt?: DeliveryReceipt | null, key?: string): void
  accepted(receipt: DeliveryReceipt, at?: number, key?: string): void
  /** `final`: the input leaves the transcript. */
  rejected(final: boolean, key?: string): void
  restoreDelivery(input: PendingInput, receipt?: DeliveryReceipt | null): void
  correlateInput(key: string, record: ConversationRecord): boolean
  dispose(): void
  resume(): void
}
