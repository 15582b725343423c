import type { ApiClient } from '../api/api-client.ts'
import type { Attachment } from '../api/attachments.ts'

export interface ModelSelection {
  readonly provider: string
  readonly model: string
  readonly reasoning?: string | null
}

export type ModelPolicy = { readonly mode: 'platform_default' } | ModelSelection

export type Speed = 'regular' | 'fast' | 'ultrafast'

export interface BrowserContextTab {
  readonly location: 'local' | 'remote'
  readonly title: string
  readonly url?: string
  readonly target_id?: string
}

/** The page that the person looks at beside the conversation. */
export interface BrowserContext {
  readonly view: 'local' | 'remote' | 'desktop'
  readonly active_tab?: BrowserContextTab
  readonly tabs: readonly BrowserContextTab[]
}

/** What the composer holds when the person sends. */
export interface ComposerInput {
  readonly organizationId: string
  readonly agentId: string
  readonly conversationId: string
  readonly text: string
  readonly attachments?: readonly Attachment[]
  readonly modelPolicy?: ModelPolicy
  readonly speed?: Speed
  readonly requesterUserId?: string
  /** The membership under which the person speaks in this conversation. */
  readonly requesterMembershipId?: string
  readonly browserContext?: BrowserContext
}

/** One input on its way to the agent. It is stored until a receipt confirms it. */
export interface PendingInput extends ComposerInput {
  /** The idempotency key: made once, and the same on every attempt. */
  readonly key: string
  /** Ids of the messages that were there when the conversation admitted the input. */
  readonly baseline?: readonly string[]
  readonly startedAt?: number
  /** Found in inputs of older versions whose `text` also names the files: what the person typed. */
  readonly composerText?: string
}

export interface RunReceipt {
  readonly conversation_id: string
  readonly status: string
  readonly run_id: string
  /** `waiting`: held by the service. `rejected`: never delivered. Anything else: delivered. */
  readonly delivery_status?: string | null
  readonly error?: string | null
  readonly code?: string | null
}

/** The input was a command, and no run was started. */
export interface CommandReceipt {
  readonly conversation_id: string
  readonly status: 'completed'
  readonly aborted: boolean
  readonly aborted_run_ids: readonly string[]
  readonly warning?: string | null
  readonly run_id?: undefined
}

export type DeliveryReceipt = RunReceipt | CommandReceipt

export function isRunReceipt(receipt: DeliveryReceipt): receipt is RunReceipt {
  return receipt.run_id !== undefined
}

/** Why an agent cannot answer on a personal plan. */
export interface PlanRejection {
  readonly code: 'personal_plan_unavailable' | 'subscription_disconnected'
  readonly error: string
  readonly can_use_platform_billing?: boolean
}

export interface SendOptions {
  readonly signal?: AbortSignal
  readonly durable?: boolean
  readonly requesterUserId?: string
}

type ConversationsApi = ApiClient['conversations']

/** What carries an input. Without `delivery`, its state cannot be asked for. */
export type DeliveryApi = Pick<ConversationsApi, 'send'> & Partial<Pick<ConversationsApi, 'delivery' | 'onLineBack'>>
