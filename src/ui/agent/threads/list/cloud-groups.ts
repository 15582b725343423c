import { mainConversation } from '#shared/keys.ts'
import type { AgentThread, AgentThreadsPage } from '#ui/state/api/clients/threads.ts'

export interface ThreadGroup {
  /** Undefined for threads that stand nowhere. */
  readonly group: string | undefined
  readonly threads: readonly AgentThread[]
}

export interface CloudThreads {
  /** In the order of the service; one group may come twice. */
  readonly groups: readonly ThreadGroup[]
  readonly older: readonly AgentThread[]
  readonly snoozed: readonly AgentThread[]
}

/** Every thread once, without the main conversation. */
export function visibleThreads({ threads, main_thread_id: mainId }: AgentThreadsPage): AgentThread[] {
  const seen = new Set<string | null | undefined>([mainId, mainConversation])
  return threads.filter(({ id, is_main: isMain }) => {
    if (isMain || seen.has(id)) return false
    seen.add(id)
    return true
  })
}

export function groupThreads(page: AgentThreadsPage): CloudThreads {
  const visible = visibleThreads(page)
  const groups: { group: string | undefined; threads: AgentThread[] }[] = []
  for (const thread of visible) {
    if (thread.older || thread.snoozed_until) continue
    const last = groups.at(-1)
    if (last && last.group === thread.group) last.threads.push(thread)
    else groups.push({ group: thread.group, threads: [thread] })
  }
  return {
    groups,
    older: visible.filter(({ older }) => older),
    snoozed: visible.filter(({ snoozed_until: until }) => until),
  }
}

const timeOf = ({ updated_at: time }: AgentThread) => (time ? Date.parse(time) : NaN)

/** The thread that changed last. */
export function newestThread(page: AgentThreadsPage): AgentThread | null {
  const [first, ...others] = visibleThreads(page)
  if (!first) return null
  return others.reduce((newest, thread) => (timeOf(thread) > timeOf(newest) ? thread : newest), first)
}

const busyStatuses: readonly unknown[] = ['running', 'waiting']

/** How long to wait before the threads are read again, in ms. */
export function threadRefreshInterval(page: AgentThreadsPage | null): number {
  if (!page) return 30_000
  if (page.local_status_pending) return 3000
  const cloud = page.selected_thread ? [...page.threads, page.selected_thread] : page.threads
  const local = [...page.local_threads, ...Object.values(page.local_activities)]
  const isBusy =
    cloud.some((thread) => thread.has_active_run) || local.some(({ status }) => busyStatuses.includes(status))
  return isBusy ? 10_000 : 30_000
}
