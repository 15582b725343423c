import type { CommentThread } from '../editor/threads.ts'

/** The service's threads, but not older than what the person has just written. */
export function mergeThreads(
  local: readonly CommentThread[],
  served: readonly CommentThread[],
): readonly CommentThread[] {
  const threads = new Map(served.map((thread) => [thread.id, thread]))
  for (const thread of local) {
    const known = threads.get(thread.id)
    if (!known || thread.comments.length > known.comments.length) threads.set(thread.id, thread)
  }
  return [...threads.values()]
}

export const withThread = (threads: readonly CommentThread[], changed: CommentThread): readonly CommentThread[] =>
  threads.some(({ id }) => id === changed.id)
    ? threads.map((thread) => (thread.id === changed.id ? changed : thread))
    : [...threads, changed]
