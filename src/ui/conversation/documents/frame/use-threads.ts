import { dequal } from 'dequal/lite'
import { useMemo, useRef, useState } from 'react'
import type { CommentActions, CommentThread } from '../editor/threads.ts'
import type { DocumentSource } from './document-source.ts'
import { mergeThreads, withThread } from './merge-threads.ts'

/** The comments of a document: those of the service, and what the person has just written. */
export function useThreads(source: DocumentSource) {
  const [threads, setThreads] = useState(source.start.threads)
  /** Moves with every change that the person makes: an answer from before it is old. */
  const generation = useRef(0)

  const actions = useMemo(() => {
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
      createThread: (thread) => keep(source.createThread(thread)),
      reply: (id, body) => keep(source.reply(id, body)),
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
