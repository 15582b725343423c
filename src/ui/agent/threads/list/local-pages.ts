import type { AgentThreadsPage, LocalThread } from '#ui/state/api/clients/threads.ts'

type Page = AgentThreadsPage
type Identified = { readonly id: string }

/** Local threads come from the computers that a person may see. Pages that were cut from different ones never mix. */
export const sameLocalScope = (shown: Page, next: Page): boolean =>
  next.local_scope_key !== null && next.local_scope_key === shown.local_scope_key

function missingIn<T extends Identified>(shown: readonly T[], fresh: readonly T[]): T[] {
  const known = new Set(fresh.map(({ id }) => id))
  return shown.filter(({ id }) => !known.has(id))
}

/** What stands behind the end of the fresh rows. One that stood among them is gone, or not any more as it is shown. */
function behind<T extends Identified>(fresh: readonly T[], shown: readonly T[]): T[] {
  const places = new Map(shown.map(({ id }, index) => [id, index]))
  const end = fresh.findLast(({ id }) => places.has(id))
  return missingIn(end ? shown.slice(places.get(end.id)) : shown, fresh)
}

/** A first page that was read again, followed by what is shown of the later pages. */
export function mergeRefreshedThreads(shown: Page | null, fresh: Page): Page {
  if (!shown) return fresh
  // Without a further page the fresh one is complete: what it lacks is gone.
  const threads = fresh.next_cursor ? behind(fresh.threads, shown.threads) : []
  const isMoreLocal = sameLocalScope(shown, fresh) && fresh.local_next_cursor !== null
  const local = isMoreLocal ? missingIn(shown.local_threads, fresh.local_threads) : []
  if (threads.length === 0 && local.length === 0) return fresh
  return {
    ...fresh,
    threads: [...fresh.threads, ...threads],
    next_cursor: (threads.length > 0 ? shown : fresh).next_cursor ?? null,
    local_threads: [
      ...fresh.local_threads,
      ...local.map((thread) => ({ ...thread, ...fresh.local_activities[thread.id] })),
    ],
    local_next_cursor: (local.length > 0 ? shown : fresh).local_next_cursor,
  }
}

/** Adds a further page of local threads. */
export function mergeLocalThreadsPage(shown: Page | null, page: Page): Page {
  if (!shown) return page
  const isSame = sameLocalScope(shown, page)
  const threads = new Map(isSame ? shown.local_threads.map((thread) => [thread.id, thread]) : [])
  for (const thread of page.local_threads) threads.set(thread.id, thread)
  return {
    ...shown,
    local_threads: [...threads.values()],
    local_next_cursor: page.local_next_cursor,
    local_scope_key: page.local_scope_key,
    local_status_pending: (isSame && shown.local_status_pending) || page.local_status_pending,
    local_activities: (isSame ? shown : page).local_activities,
  }
}

const maxScopeChanges = 2

/** Reads on until there are `count` local threads, or all. `read` without a cursor gives a first page. */
export async function loadLocalThreadsUpTo(
  first: Page,
  count: number,
  read: (cursor?: string) => Promise<Page>,
  signal: AbortSignal,
): Promise<Page> {
  let current = first
  let scopeChanges = 0
  const used = new Set<string>()
  while (current.local_next_cursor !== null && current.local_threads.length < count) {
    signal.throwIfAborted()
    const cursor = current.local_next_cursor
    if (used.has(cursor)) throw new Error('Local threads returned a repeated page.')
    used.add(cursor)
    const page = await read(cursor)
    signal.throwIfAborted()
    if (sameLocalScope(current, page)) {
      current = mergeLocalThreadsPage(current, page)
      continue
    }
    if (++scopeChanges > maxScopeChanges)
      throw new Error('Computer access changed while refreshing threads. Try again.')
    const restarted = await read()
    signal.throwIfAborted()
    current = { ...restarted, threads: first.threads, next_cursor: first.next_cursor ?? null }
    used.clear()
  }
  return current
}

type LocalThreadIdentity = Pick<LocalThread, 'device_id' | 'provider' | 'native_thread_id'>

export const isSameLocalThread = (a: LocalThreadIdentity, b: LocalThreadIdentity): boolean =>
  a.device_id === b.device_id && a.provider === b.provider && a.native_thread_id === b.native_thread_id

export const withoutLocalThread = (page: Page, thread: LocalThread): Page => ({
  ...page,
  local_threads: page.local_threads.filter((one) => !isSameLocalThread(one, thread)),
})
