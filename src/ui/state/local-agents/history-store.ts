import { errorText } from '#shared/api-error.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import {
  type LocalEvent,
  type LocalHistory,
  type LocalOperation,
  readLocalEvent,
  readLocalHistory,
} from '#shared/local-agents/records.ts'
import { listOf } from '#shared/readers.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { ask, type LocalAgentClient } from './client.ts'

export interface HeldHistory {
  readonly value: LocalHistory
  /** False until the first page has arrived. */
  readonly ready: boolean
}

/** One conversation, followed while somebody looks at it. */
export interface LocalHistoryStore extends ReadableStore<HeldHistory> {
  /** A turn that was just sent. */
  accept(operation: LocalOperation): void
  /** An older page, if it still joins what is held. */
  prepend(before: LocalHistory['next'], page: LocalHistory): void
  readOlder(): Promise<void>
  /** Returns the function that ends it. */
  connect(
    onError: (text: string | null) => void,
    onOperations: (operations: readonly LocalOperation[]) => void,
  ): () => void
}

export const emptyHistory: LocalHistory = { operations: [], events: [], next: null }

const lastPosition = Number.MAX_SAFE_INTEGER

export function mergeLocalOperations(
  held: readonly LocalOperation[],
  incoming: readonly LocalOperation[],
): readonly LocalOperation[] {
  const byId = new Map(held.map((operation) => [operation.id, operation]))
  for (const operation of incoming) byId.set(operation.id, operation)
  return [...byId.values()].toSorted((a, b) => (a.position ?? lastPosition) - (b.position ?? lastPosition))
}

export function mergeLocalEvents(held: readonly LocalEvent[], incoming: readonly LocalEvent[]): readonly LocalEvent[] {
  // Each piece of a reply comes behind thousands of others.
  const last = held.at(-1)?.cursor ?? -1
  if (incoming.every(({ cursor }, place) => cursor > (incoming[place - 1]?.cursor ?? last)))
    return [...held, ...incoming]
  const known = new Set(held.map(({ cursor }) => cursor))
  return [...held, ...incoming.filter(({ cursor }) => !known.has(cursor))].toSorted((a, b) => a.cursor - b.cursor)
}

const isActive = ({ status }: LocalOperation) => status === 'queued' || status === 'running'

const afterHistoryMs = 80
const historyAgainMs = 800
const eventsAgainMs = 600
const workingMs = 120
/** Nothing happens by itself then, but a routine or another agent may begin a turn. */
const restingMs = 1_000

export function createLocalHistoryStore(
  client: LocalAgentClient,
  threadId: string,
  clock: Clock = systemClock,
): LocalHistoryStore {
  const held = createSnapshotStore<HeldHistory>({ value: emptyHistory, ready: false })
  let cursor: number | null = null
  /** Looks again at once: a message has just been sent. */
  let hurry: () => void = () => undefined

  const write = (value: LocalHistory) => held.set({ value, ready: held.getSnapshot().ready })
  const heldValue = () => held.getSnapshot().value

  function takeEvents(events: readonly LocalEvent[]): readonly LocalOperation[] {
    const operations = events.flatMap(({ operation }) => operation ?? [])
    const plain = events.map((event): LocalEvent => ({ ...event, operation: undefined }))
    const value = heldValue()
    write({
      ...value,
      operations: operations.length > 0 ? mergeLocalOperations(value.operations, operations) : value.operations,
      events: mergeLocalEvents(value.events, plain),
    })
    cursor = plain.at(-1)!.cursor
    return operations
  }

  function prepend(before: LocalHistory['next'], page: LocalHistory): void {
    const value = heldValue()
    if (value.next !== before) return
    write({
      operations: [...page.operations, ...value.operations],
      events: mergeLocalEvents(value.events, page.events),
      next: page.next,
      imported: page.imported ?? value.imported,
    })
  }

  return {
    getSnapshot: held.getSnapshot,
    subscribe: held.subscribe,
    accept(operation) {
      const value = heldValue()
      if (value.operations.some(({ id }) => id === operation.id)) return
      write({ ...value, operations: [...value.operations, operation] })
      hurry()
    },
    prepend,
    async readOlder() {
      const before = heldValue().next
      if (before === null) return
      prepend(before, await ask(client, 'history', { threadId, before }, readLocalHistory))
    },
    connect(onError, onOperations) {
      let isStopped = false
      let isWaiting = false
      let cancel = () => {}
      const next = (ms: number, step: () => Promise<void>) => {
        if (isStopped) return
        isWaiting = true
        cancel = clock.after(ms, () => {
          isWaiting = false
          void step()
        })
      }

      async function load(): Promise<void> {
        try {
          const value = await ask(client, 'history', { threadId }, readLocalHistory)
          if (isStopped) return
          held.set({ value, ready: true })
          cursor = Math.max(0, ...value.events.map((event) => event.cursor))
          onError(null)
          onOperations(value.operations)
          next(afterHistoryMs, poll)
        } catch (error) {
          if (isStopped) return
          onError(errorText(error, 'This conversation could not be opened.'))
          next(historyAgainMs, load)
        }
      }

      async function poll(): Promise<void> {
        try {
          const input = { threadId, after: cursor!, includeOperations: true } as const
          const events = await ask(client, 'events', input, listOf(readLocalEvent))
          if (isStopped) return
          const operations = events.length > 0 ? takeEvents(events) : []
          if (operations.length > 0) onOperations(operations)
          next(heldValue().operations.some(isActive) ? workingMs : restingMs, poll)
        } catch {
          // The host may be starting anew; what is held stays.
          next(eventsAgainMs, poll)
        }
      }

      hurry = () => {
        if (!isWaiting || cursor === null) return
        cancel()
        next(workingMs, poll)
      }
      void (cursor === null ? load() : poll())
      return () => {
        isStopped = true
        hurry = () => undefined
        cancel()
      }
    },
  }
}
