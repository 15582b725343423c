import { createSnapshotStore } from '#shared/snapshot-store.ts'

interface Failure {
  /** The conversation that it belongs to, by its `conversationScopeKey`. The others do not tell of it. */
  readonly scope: string | null
  readonly message: string
}

/** What a person wanted last in a conversation, and did not get. */
export const lastFailure = createSnapshotStore<Failure | null>(null)
