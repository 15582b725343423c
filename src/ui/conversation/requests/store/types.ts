import type { FieldErrors } from '#shared/api-error.ts'
import type { InteractionAnswer } from '#shared/records/interaction-response.ts'
import type { Interaction } from '#shared/records/interaction.ts'
import type { ReadableStore } from '#shared/snapshot-store.ts'

export interface InteractionSelection {
  readonly organizationId: string
  readonly agentId: string
  readonly conversationId: string
}

/** One request of the agent, and how the person's answer to it stands. */
export interface InteractionEntry {
  readonly interaction: Interaction | null
  /** The first read, or one that the person asked for. */
  readonly loading: boolean
  /** An answer is on its way. */
  readonly pending: boolean
  /** An answer was sent, and nobody knows whether it arrived. */
  readonly uncertain: boolean
  /** One sentence. It stays until the person does something about it. */
  readonly error: string | null
  /** The request has to be read again before it can be answered. */
  readonly isStale: boolean
  /** What the service found wrong, by the path of the field. */
  readonly fieldErrors: FieldErrors | null
  /** The answer that was last given here, also when it did not arrive. */
  readonly answer: InteractionAnswer | null
}

export interface InteractionStoreSnapshot {
  readonly entries: ReadonlyMap<string, InteractionEntry>
  /** Skills that other agents offer here, by the ids of the requests. */
  readonly sharedOfferIds: readonly string[]
  readonly sharedOffersError: string | null
}

export interface InteractionChangeBody {
  readonly conversation_id: string
  readonly expected_revision: number
}

/** What was sent, or is about to be. Sent again with its key, it still counts once. */
export type SavedInteractionOperation =
  | { readonly operation: 'cancel'; readonly key: string; readonly body: InteractionChangeBody }
  | {
      readonly operation: 'respond'
      readonly key: string
      readonly body: InteractionChangeBody & { readonly answer: InteractionAnswer }
    }

/** What the person wants. The store makes an answer of it that fits the kind of request. */
export type Decision =
  | { readonly operation: 'cancel' }
  | {
      readonly operation: 'respond'
      readonly confirmed: boolean
      readonly choices?: readonly string[]
      readonly action?: string
      readonly draft?: Pick<InteractionAnswer, 'values' | 'items'>
      readonly alwaysAllow?: boolean
    }

export interface InteractionStore extends ReadableStore<InteractionStoreSnapshot> {
  /** The requests that the messages of the conversation name. */
  track(requestIds: readonly string[]): void
  refresh(requestId: string): Promise<void>
  decide(requestId: string, decision: Decision): Promise<void>
  /** Sends the saved answer again, with its key. */
  retry(requestId: string): Promise<void>
  /** The address where the person signs in to an app, or null. */
  connect(requestId: string): Promise<string | null>
  /** The person has seen what was wrong and goes on. */
  dismissError(requestId: string): void
  setVisible(isVisible: boolean): void
  /** Answers on their way finish by themselves. */
  pause(): void
  resume(): void
  /** No answer is on its way. */
  isSettled(): boolean
}
