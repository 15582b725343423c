import { dequal } from 'dequal/lite'
import { useEffect, useMemo, useRef, useState } from 'react'
import { isNetworkFailure } from '#bridge/wire.ts'
import type { CommentActions, CommentThread } from '../editor/threads.ts'
import type { DocumentSource } from './document-source.ts'
import { mergeThreads, withThread } from './merge-threads.ts'

const commentsOf = (threads: readonly CommentThread[], id: string) =>
  threads.find((thread) => thread.id === id)?.comments ?? []

/** The comments of a document: those of the service, and what the person has just written. */
export function useThreads(source: DocumentSource) {
  const [threads, setThreads] = useState(source.start.threads)
  /** Moves with every change that the person makes: an answer from before it is old. */
  const generation = useRef(0)

  const shown = useRef(threads)
  useEffect(() => void (shown.current = threads), [threads])

  const actions = useMemo(() => {
    /** A comment may have arrived although its answer is lost. Sent again, it would stand there twice. */
    const post = async (answer: Promise<CommentThread>, id: string, body: string) => {
      const known = new Set(commentsOf(shown.current, id).map((comment) => comment.id))
      try {
        return await answer
      } catch (error) {
        const served = isNetworkFailure(error)
          ? await source.reload(new AbortController().signal).catch(() => null)
          : null
        const thread = served?.start.threads.find((each) => each.id === id)
        if (thread?.comments.some((comment) => comment.body === body && !known.has(comment.id))) return thread
        throw error
      }
    }
    const keep = async (answer: Promise<CommentThread>) => {
      generation.current++
      try {
        const thread = await answer
        setThreads((known) => withThread(known, thread))
      } finally {
        generation.current++
      }
    }
    const comments: CommentActions = {
      createThread: (thread) => keep(post(source.createThread(thread), thread.id, thread.body)),
      reply: (id, body) => keep(post(source.reply(id, body), id, body)),
      setResolved: (id, resolved) => keep(source.setResolved(id, resolved)),
    }
    return {
      comments,
      /** Called before the service is asked; gives what takes the answer. */
      merge() {
        const asked = generation.current
        return (served: readonly CommentThread[]) => {
          if (asked !== generation.current) return
          setThreads((known) => {
            const next = mergeThreads(known, served)
            return dequal(known, next) ? known : next
          })
        }
      },
    }
  }, [source])
  return { threads, ...actions }
}
