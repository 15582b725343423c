import { isObject } from '#shared/checks.ts'
import { mainConversation } from '#shared/keys.ts'
import type { AgentThread, AgentThreadsPage } from '#ui/state/api/clients/threads.ts'
import type { Subagent } from '#ui/state/api/clients/workspace.ts'
import type { SubagentActivity } from '../../activity/subagent-tracker.ts'

export const threadStates = ['needs', 'failed', 'working', 'queued', 'waiting', 'done'] as const
export type ThreadState = (typeof threadStates)[number]

export const stateLabels: Readonly<Record<ThreadState, string>> = {
  needs: 'Needs you',
  failed: 'Failed',
  working: 'Working',
  queued: 'Queued',
  waiting: 'Waiting on others',
  done: 'Done',
}

export interface MapThread {
  readonly id: string
  readonly title: string
  /** `subagent` among others. */
  readonly kind: string
  readonly state: ThreadState
  readonly parentId: string | null
  readonly attention?: string
  /** The place that it works in. */
  readonly where?: string
  readonly updatedAt: string | null
}

export interface ThreadsEntry {
  readonly status: 'loading' | 'ready' | 'failed'
  readonly threads: readonly MapThread[]
  readonly mainId: string | null
  /** The agent has more threads than these. */
  readonly more: boolean
}

export type ThreadsByAgent = Readonly<Record<string, ThreadsEntry>>

const textOf = (value: unknown): string | null => (typeof value === 'string' && value.trim() ? value.trim() : null)

function whereOf(execution: AgentThread['execution']): string | null {
  if (!execution) return null
  const { kind, repository_name, branch, device_name } = execution
  if (kind !== 'sandbox') return textOf(device_name)
  const base = (execution as { readonly base_branch?: unknown }).base_branch
  return [textOf(repository_name), textOf(branch) ?? textOf(base)].filter(Boolean).join(' · ') || 'Sandbox'
}

function threadOf(thread: AgentThread): MapThread {
  const { id, title, parent_conversation_id, execution, group, kind, attention, updated_at } = thread
  const where = whereOf(execution)
  const need = isObject(attention) ? textOf(attention.text) : null
  return {
    id,
    title: textOf(title) ?? (kind === 'subagent' ? 'Subagent' : 'Untitled thread'),
    kind: textOf(kind) ?? 'conversation',
    state: threadStates.find((state) => state === group) ?? 'done',
    parentId: parent_conversation_id ?? null,
    ...(need && { attention: need }),
    ...(where && { where }),
    updatedAt: textOf(updated_at),
  }
}

export function readyEntry({ threads, main_thread_id, next_cursor }: AgentThreadsPage): ThreadsEntry {
  const mainId = main_thread_id ?? null
  const kept = threads.filter(({ id, archived, is_main }) => !archived && !is_main && id !== mainId)
  return { status: 'ready', threads: kept.map(threadOf), mainId, more: Boolean(next_cursor) }
}

const liveStates: Readonly<Record<string, ThreadState>> = {
  working: 'working',
  needs_you: 'needs',
  ongoing: 'waiting',
  done: 'done',
}

function liveStateOf({ active, state }: Subagent): ThreadState | undefined {
  return active ? 'working' : liveStates[String(state)]
}

/** The threads together with what is known of the agent's helpers right now. */
export function withLiveRows(entry: ThreadsEntry, activity: SubagentActivity | undefined): ThreadsEntry {
  if (!activity || activity.rows.length === 0) return entry
  const { conversationId } = activity
  const threads = new Map(entry.threads.map((thread) => [thread.id, thread]))
  for (const row of activity.rows) {
    const state = liveStateOf(row)
    const known = threads.get(row.id)
    if (known) {
      if (state === 'working' && known.state !== state) threads.set(row.id, { ...known, state })
    } else if (state) {
      const isInMain = conversationId === mainConversation || conversationId === entry.mainId
      threads.set(row.id, {
        id: row.id,
        title: textOf(row.title) ?? 'Subagent',
        kind: 'subagent',
        state,
        parentId: textOf(row.parent_id) ?? (isInMain ? null : conversationId),
        updatedAt: textOf(row.updated_at) ?? textOf(row.started_at),
      })
    }
  }
  const list = [...threads.values()]
  const isSame = list.length === entry.threads.length && list.every((thread, index) => thread === entry.threads[index])
  return isSame ? entry : { ...entry, threads: list }
}
