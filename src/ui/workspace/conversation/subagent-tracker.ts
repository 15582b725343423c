import { dequal } from 'dequal/lite'
import { isAccessLost } from '#shared/api-error.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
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
  let focused: { agentId: string; conversationId: string; active: boolean } | null = null
  let isVisible = true
  let isDisposed = false

  const entryOf = (agentId: string): SubagentActivity | undefined => store.getSnapshot()[agentId]

  function put(agentId: string, entry: SubagentActivity | null): void {
    const { [agentId]: known = null, ...others } = store.getSnapshot()
    if (dequal(known, entry)) return
    store.set(entry ? { ...others, [agentId]: entry } : others)
  }

  function stopWaiting(agentId: string): void {
    waiting.get(agentId)?.()
    waiting.delete(agentId)
  }

  function halt(agentId: string): void {
    stopWaiting(agentId)
    reading.get(agentId)?.abort()
    reading.delete(agentId)
  }

  function haltAll(): void {
    for (const agentId of [...waiting.keys(), ...reading.keys()]) halt(agentId)
  }

  function schedule(agentId: string): void {
    stopWaiting(agentId)
    const entry = entryOf(agentId)
    const isRunning = (entry?.running ?? 0) > 0
    const isFocused = focused?.agentId === agentId
    if (isDisposed || !isVisible || (!isFocused && !isRunning)) return
    const isBusy = isFocused && (focused?.active || isRunning || entry?.judging)
    const pauseMs = isBusy ? busyPauseMs : idlePauseMs
    waiting.set(
      agentId,
      clock.after(pauseMs, () => void poll(agentId)),
    )
  }

  function failed(agentId: string, conversationId: string, error: unknown): void {
    const accessDenied = isAccessLost(error)
    if (accessDenied) for (const listener of [...deniedListeners]) listener(agentId)
    const known = entryOf(agentId)
    // Of another agent only its running helpers are followed. They go on while the line is cut.
    if (focused?.agentId !== agentId && (accessDenied || !known)) return put(agentId, null)
    if (accessDenied || !known) {
      const nothing = { conversationId, rows: [], running: 0, judging: false, unavailable: true }
      put(agentId, accessDenied ? { ...nothing, accessDenied } : nothing)
    } else if (!known.unavailable && !known.stale) put(agentId, { ...known, stale: true })
  }

  async function poll(agentId: string): Promise<void> {
    const conversationId = focused?.agentId === agentId ? focused.conversationId : entryOf(agentId)?.conversationId
    if (conversationId === undefined || isDisposed) return
    halt(agentId)
    const run = new AbortController()
    reading.set(agentId, run)
    try {
      const answer = await api.subagents({ organizationId, agentId, conversationId, signal: run.signal })
      if (run.signal.aborted) return
      const { subagents: rows, judging } = answer
      put(agentId, { conversationId, rows, judging, running: rows.filter(({ active }) => active).length })
    } catch (error) {
      if (run.signal.aborted) return
      failed(agentId, conversationId, error)
    }
    reading.delete(agentId)
    schedule(agentId)
  }

  function pollAll(): void {
    const running = Object.entries(store.getSnapshot()).flatMap(([agentId, entry]) =>
      entry.running > 0 ? [agentId] : [],
    )
    for (const agentId of new Set([...(focused ? [focused.agentId] : []), ...running])) void poll(agentId)
  }

  return {
    subscribe: store.subscribe,
    getSnapshot: store.getSnapshot,
    onAccessDenied(listener) {
      deniedListeners.add(listener)
      return () => void deniedListeners.delete(listener)
    },
    focus(agentId, conversationId = 'main', active = false) {
      const before = focused
      focused = agentId === null ? null : { agentId, conversationId, active }
      if (focused) {
        const known = entryOf(focused.agentId)
        if (known && known.conversationId !== conversationId) put(focused.agentId, null)
      }
      if (before && before.agentId !== agentId) schedule(before.agentId)
      if (focused && isVisible) void poll(focused.agentId)
    },
    refresh() {
      if (focused) void poll(focused.agentId)
    },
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
