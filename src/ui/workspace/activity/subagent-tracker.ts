import { dequal } from 'dequal/lite'
import { isAccessLost } from '#shared/api-error.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import { mainConversation, readConversationKey, workspaceViewKey } from '#shared/keys.ts'
import { type ReadableStore, createSnapshotStore } from '#shared/snapshot-store.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { Subagent } from '#ui/state/api/clients/workspace.ts'

/** What the helpers of one agent do in one conversation. */
export interface SubagentActivity {
  readonly conversationId: string
  readonly rows: readonly Subagent[]
  /** The agent weighs what its helpers brought. */
  readonly judging: boolean
  readonly running: number
  /** Nothing could be read. */
  readonly unavailable?: boolean
  readonly accessDenied?: boolean
  /** The last read failed, and these are the rows of an earlier one. */
  readonly stale?: boolean
}

/** By `workspaceViewKey`, so that an agent's id leads to its main conversation. */
export type SubagentSnapshot = Readonly<Record<string, SubagentActivity>>

export interface SubagentTracker extends ReadableStore<SubagentSnapshot> {
  onAccessDenied(listener: (agentId: string) => void): () => void
  /** The conversation on the screen, if any. `active`: the agent works in it. */
  focus(agentId: string | null, conversationId?: string, active?: boolean): void
  refresh(): void
  setVisible(visible: boolean): void
  resume(): void
  dispose(): void
}

const busyPauseMs = 5000
const idlePauseMs = 30_000

export function createSubagentTracker(
  api: Pick<ApiClient['workspace'], 'subagents'>,
  organizationId: string,
  clock: Pick<Clock, 'after'> = systemClock,
): SubagentTracker {
  const store = createSnapshotStore<SubagentSnapshot>({})
  const deniedListeners = new Set<(agentId: string) => void>()
  const waiting = new Map<string, () => void>()
  const reading = new Map<string, AbortController>()
  let focused: { key: string; agentId: string; active: boolean } | null = null
  let isVisible = true
  let isDisposed = false

  const entryOf = (key: string): SubagentActivity | undefined => store.getSnapshot()[key]
  const placeOf = (key: string) => readConversationKey(key) ?? { agentId: key, conversationId: mainConversation }
  /** Beside a thread on the screen, the roster still tells of the agent's main conversation. */
  const isFollowed = (key: string): boolean => key === focused?.key || key === focused?.agentId

  function put(key: string, entry: SubagentActivity | null): void {
    const { [key]: known = null, ...others } = store.getSnapshot()
    if (dequal(known, entry)) return
    store.set(entry ? { ...others, [key]: entry } : others)
  }

  function stopWaiting(key: string): void {
    waiting.get(key)?.()
    waiting.delete(key)
  }

  function halt(key: string): void {
    stopWaiting(key)
    reading.get(key)?.abort()
    reading.delete(key)
  }

  function haltAll(): void {
    for (const key of [...waiting.keys(), ...reading.keys()]) halt(key)
  }

  function schedule(key: string): void {
    stopWaiting(key)
    const entry = entryOf(key)
    const isRunning = (entry?.running ?? 0) > 0
    if (isDisposed || !isVisible || (!isFollowed(key) && !isRunning)) return
    const isBusy = focused?.key === key && (focused.active || isRunning || entry?.judging)
    const pauseMs = isBusy ? busyPauseMs : idlePauseMs
    waiting.set(
      key,
      clock.after(pauseMs, () => void poll(key)),
    )
  }

  function failed(key: string, error: unknown): void {
    const { agentId, conversationId } = placeOf(key)
    const accessDenied = isAccessLost(error)
    if (accessDenied) for (const listener of [...deniedListeners]) listener(agentId)
    const known = entryOf(key)
    // Of another agent only its running helpers are followed. They go on while the line is cut.
    if (!isFollowed(key) && (accessDenied || !known)) return put(key, null)
    if (accessDenied || !known) {
      const nothing = { conversationId, rows: [], running: 0, judging: false, unavailable: true }
      put(key, accessDenied ? { ...nothing, accessDenied } : nothing)
    } else if (!known.unavailable && !known.stale) put(key, { ...known, stale: true })
  }

  async function poll(key: string): Promise<void> {
    if (isDisposed) return
    halt(key)
    const run = new AbortController()
    reading.set(key, run)
    const place = placeOf(key)
    try {
      const answer = await api.subagents({ organizationId, ...place, signal: run.signal })
      if (run.signal.aborted) return
      const { subagents: rows, judging } = answer
      const running = rows.filter(({ active }) => active).length
      put(key, { conversationId: place.conversationId, rows, judging, running })
    } catch (error) {
      if (run.signal.aborted) return
      failed(key, error)
    }
    reading.delete(key)
    schedule(key)
  }

  function pollFocused(): void {
    if (focused) for (const key of new Set([focused.key, focused.agentId])) void poll(key)
  }

  function pollAll(): void {
    pollFocused()
    for (const [key, { running }] of Object.entries(store.getSnapshot())) {
      if (running > 0 && !isFollowed(key)) void poll(key)
    }
  }

  /** What the helpers of a thread do shows only beside it. */
  function leave(key: string, agentId: string): void {
    if (key !== agentId) {
      halt(key)
      put(key, null)
    }
    schedule(agentId)
  }

  return {
    subscribe: store.subscribe,
    getSnapshot: store.getSnapshot,
    onAccessDenied(listener) {
      deniedListeners.add(listener)
      return () => void deniedListeners.delete(listener)
    },
    focus(agentId, conversationId = mainConversation, active = false) {
      const before = focused
      focused = agentId === null ? null : { key: workspaceViewKey(agentId, conversationId), agentId, active }
      if (before && before.key !== focused?.key) leave(before.key, before.agentId)
      if (isVisible) pollFocused()
    },
    refresh: pollFocused,
    setVisible(visible) {
      if (isVisible === visible) return
      isVisible = visible
      if (visible) pollAll()
      else haltAll()
    },
    resume() {
      isDisposed = false
      if (isVisible) pollAll()
    },
    dispose() {
      isDisposed = true
      haltAll()
      deniedListeners.clear()
    },
  }
}
