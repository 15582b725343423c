import { dequal } from 'dequal/lite'
import type { AgentThreadsPage } from '#ui/state/api/clients/threads.ts'

function reuse<T extends { readonly id: string }>(before: readonly T[], after: readonly T[]): readonly T[] {
  const known = new Map(before.map((row) => [row.id, row]))
  const rows = after.map((row) => {
    const earlier = known.get(row.id)
    return earlier && dequal(earlier, row) ? earlier : row
  })
  return rows.length === before.length && rows.every((row, index) => row === before[index]) ? before : rows
}

/** The next page with everything that did not change as it was, so that only what is new is drawn. */
export function reuseRows(before: AgentThreadsPage | null, after: AgentThreadsPage): AgentThreadsPage {
  if (!before) return after
  const next = {
    ...after,
    threads: reuse(before.threads, after.threads),
    local_threads: reuse(before.local_threads, after.local_threads),
  }
  return dequal(before, next) ? before : next
}
