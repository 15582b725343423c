import { dequal } from 'dequal/lite'
import type { InteractionAnswer } from '#shared/records/interaction-response.ts'
import { type Interaction, parseInteraction } from '#shared/records/interaction.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { keepIfSame } from '#ui/state/conversation/lists.ts'
import type { OperationsSlot } from './saved-operations.ts'
import type { InteractionEntry, InteractionStoreSnapshot, SavedInteractionOperation } from './types.ts'

interface Facts {
  /** Of the latest result that counted. An older one that comes later says nothing any more. */
  sequence: number
  raw: unknown
  interaction: Interaction | null
  /** How often in a row the service could not be asked, up to 6. */
  backoff: number
  /** Asking again by itself would give the same. */
  hasFailed: boolean
  /** The error tells about the person's own answer, so a good read doesn't take it away. */
  keepsError: boolean
}

export interface RequestState extends ReadableStore<InteractionStoreSnapshot> {
  readonly conversationId: string
  /** The requests that the conversation shows. */
  readonly tracked: Set<string>
  /** Those with a change of the person on its way. */
  readonly busy: Set<string>
  factsOf(requestId: string): Facts
  entryOf(requestId: string): InteractionEntry
  savedOperation(requestId: string): SavedInteractionOperation | undefined
  /** Changes one entry. Changes made inside of `together` are published as one. */
  patch(requestId: string, members: Partial<InteractionEntry>): void
  together(action: () => void): void
  setOffers(offers: Partial<Pick<InteractionStoreSnapshot, 'sharedOfferIds' | 'sharedOffersError'>>): void
  nextSequence(): number
  keepOperation(requestId: string, operation: SavedInteractionOperation): void
  /** False when it could not be taken from the disk; then it stays. */
  dropOperation(requestId: string): boolean
  /** Takes in a record that was asked for under this number. Throws when it isn't one. */
  apply(requestId: string, raw: unknown, sequence: number): void
}

export function answerOf(operation: SavedInteractionOperation | undefined): InteractionAnswer | null {
  return operation?.operation === 'respond' ? operation.body.answer : null
}

const lostAnswer = 'Your answer did not arrive, and the request has changed since. Check it and answer again.'

export function createRequestState(conversationId: string, slot: OperationsSlot | null): RequestState {
  const store = createSnapshotStore<InteractionStoreSnapshot>({
    entries: new Map(),
    sharedOfferIds: [],
    sharedOffersError: null,
  })
  const saved = new Map(slot?.read())
  const tracked = new Set<string>()
  const busy = new Set<string>()
  const facts = new Map<string, Facts>()
  let changed: Map<string, InteractionEntry> | null = null
  let sequence = 0

  const entryOf = (id: string): InteractionEntry =>
    (changed ?? store.getSnapshot().entries).get(id) ?? {
      interaction: null,
      loading: false,
      pending: busy.has(id),
      uncertain: saved.has(id) && !busy.has(id),
      error: null,
      isStale: false,
      fieldErrors: null,
      answer: answerOf(saved.get(id)),
    }

  const factsOf = (id: string): Facts => {
    let known = facts.get(id)
    if (!known) {
      known = { sequence: 0, raw: undefined, interaction: null, backoff: 0, hasFailed: false, keepsError: false }
      facts.set(id, known)
    }
    return known
  }

  const together = (action: () => void) => {
    if (changed) return action()
    const { entries } = store.getSnapshot()
    const next = new Map(entries)
    changed = next
    try {
      action()
    } finally {
      changed = null
      const isSame = next.size === entries.size && [...next].every(([id, entry]) => entries.get(id) === entry)
      if (!isSame) store.set({ ...store.getSnapshot(), entries: next })
    }
  }

  /** An answer whose fate the record tells needs no repetition. */
  const settle = (id: string, { revision, status, response }: Interaction): string | null => {
    const operation = saved.get(id)
    if (!operation || busy.has(id)) return null
    const isWaiting = status === 'awaiting_input'
    if (isWaiting && revision <= operation.body.expected_revision) return null
    if (!state.dropOperation(id)) return 'Could not save response receipt.'
    return isWaiting && response === null ? lostAnswer : null
  }

  const state: RequestState = {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    conversationId,
    tracked,
    busy,
    factsOf,
    entryOf,
    together,
    savedOperation: (id) => saved.get(id),
    patch(id, members) {
      together(() => {
        const before = changed!.get(id)
        changed!.set(id, keepIfSame(before, { ...entryOf(id), ...members }))
      })
    },
    setOffers(offers) {
      const before = store.getSnapshot()
      const { sharedOfferIds = before.sharedOfferIds } = offers
      store.set(
        keepIfSame(before, {
          ...before,
          ...offers,
          sharedOfferIds: dequal(sharedOfferIds, before.sharedOfferIds) ? before.sharedOfferIds : sharedOfferIds,
        }),
      )
    },
    nextSequence: () => ++sequence,
    keepOperation(id, operation) {
      const before = saved.get(id)
      if (before === operation) return
      saved.set(id, operation)
      try {
        slot?.write(saved)
      } catch (error) {
        if (before) saved.set(id, before)
        else saved.delete(id)
        throw error
      }
    },
    dropOperation(id) {
      const operation = saved.get(id)
      if (!operation) return true
      saved.delete(id)
      try {
        slot?.write(saved)
        return true
      } catch {
        saved.set(id, operation)
        return false
      }
    },
    apply(id, raw, asked) {
      const known = factsOf(id)
      const before = known.interaction
      // Most reads bring nothing new, and checking a record costs more than comparing it.
      const isSame = before !== null && dequal(raw, known.raw)
      const parsed = isSame ? before : parseInteraction(raw)
      if (!parsed) throw new Error('Unsupported or invalid interaction.')
      if (parsed.id !== id || parsed.conversation_id !== conversationId) throw new Error('Interaction scope mismatch.')
      if (before && parsed.revision !== before.revision ? parsed.revision < before.revision : asked < known.sequence)
        return
      // Cards compare what is asked by identity, to notice that it has changed under the person's hands.
      const asksTheSame = !isSame && before !== null && dequal(before.payload, parsed.payload)
      const interaction = asksTheSame ? ({ ...parsed, payload: before.payload } as Interaction) : parsed
      Object.assign(known, { sequence: asked, raw, interaction, backoff: 0, hasFailed: false })
      const problem = settle(id, interaction)
      if (problem) known.keepsError = true
      state.patch(id, {
        interaction,
        uncertain: saved.has(id) && !busy.has(id),
        isStale: false,
        error: problem ?? (known.keepsError ? entryOf(id).error : null),
      })
    },
  }
  return state
}
