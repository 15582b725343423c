import { dequal } from 'dequal/lite'
import { type Clock, systemClock } from '#shared/clock.ts'
import { createSlots } from '#shared/slots.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { isPageSeen } from '#ui/base/common/page-attention.ts'
import type { AgentThreadsPage } from '#ui/state/api/clients/threads.ts'
import { readyEntry, type ThreadsByAgent, type ThreadsEntry } from './map-threads.ts'

/** What is to be read: each agent with a text that changes when there may be something new. */
export type WantedAgents = ReadonlyMap<string, string>

export interface ThreadsLoader extends ReadableStore<ThreadsByAgent> {
  /** Reads now and every half minute. Returns what stops it. */
  start(wanted: () => WantedAgents): () => void
}

const readsAtOnce = 4
const pauseMs = 30_000
const gatherMs = 200

const loadingEntry: ThreadsEntry = { status: 'loading', threads: [], mainId: null, more: false }

/** Finished threads stay as they are, so only the others are read again. */
const isSettled = ({ status, threads }: ThreadsEntry) =>
  status === 'ready' && threads.every(({ state }) => state === 'done')

export function createThreadsLoader(
  read: (agentId: string, signal: AbortSignal) => Promise<AgentThreadsPage>,
  clock: Pick<Clock, 'after'> = systemClock,
  isSeen: () => boolean = isPageSeen,
): ThreadsLoader {
  const store = createSnapshotStore<ThreadsByAgent>({})
  const entries = new Map<string, ThreadsEntry>()
  const readFor = new Map<string, string>()
  let isTelling = false

  /** The map moves its cards for each change, so those of a moment are told together. */
  function put(agentId: string, entry: ThreadsEntry): void {
    if (dequal(entries.get(agentId), entry)) return
    entries.set(agentId, entry)
    if (isTelling) return
    isTelling = true
    clock.after(gatherMs, () => {
      isTelling = false
      store.set(Object.fromEntries(entries))
    })
  }

  function start(wanted: () => WantedAgents): () => void {
    const run = new AbortController()
    const { signal } = run
    const withSlot = createSlots(readsAtOnce)
    let cancelPause: (() => void) | undefined

    async function load(agentId: string, version: string): Promise<void> {
      const known = entries.get(agentId)
      try {
        const page = await withSlot(() => read(agentId, signal), signal)
        signal.throwIfAborted()
        readFor.set(agentId, version)
        put(agentId, readyEntry(page))
      } catch {
        // What was read before still says something.
        if (!signal.aborted && known?.status !== 'ready') put(agentId, { ...loadingEntry, status: 'failed' })
      }
    }

    async function round(): Promise<void> {
      if (isSeen()) {
        const due = [...wanted()].filter(([agentId, version]) => {
          const entry = entries.get(agentId)
          return !entry || !isSettled(entry) || readFor.get(agentId) !== version
        })
        for (const [agentId] of due) if (!entries.has(agentId)) put(agentId, loadingEntry)
        await Promise.all(due.map(([agentId, version]) => load(agentId, version)))
      }
      if (!signal.aborted) cancelPause = clock.after(pauseMs, () => void round())
    }

    void round()
    return () => {
      run.abort()
      cancelPause?.()
    }
  }

  return { subscribe: store.subscribe, getSnapshot: store.getSnapshot, start }
}
