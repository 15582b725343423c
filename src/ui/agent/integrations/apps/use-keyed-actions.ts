import { useEffect, useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'

const none: ReadonlySet<string> = new Set()

/** What a view does for the person, one thing at a time for each key. Once it is closed, nothing of it shows any more. */
export function useKeyedActions(fallback: string) {
  const [busy, setBusy] = useState(none)
  const [failure, setFailure] = useState<{ readonly key: string; readonly message: string } | null>(null)
  const running = useRef(new Set<string>())
  const view = useRef<AbortController | null>(null)
  useEffect(() => {
    const end = (view.current = new AbortController())
    return () => end.abort()
  }, [])
  return {
    busy,
    /** Of the last action that failed, until another one begins. */
    failure,
    async run(key: string, action: () => Promise<unknown>): Promise<void> {
      const signal = view.current?.signal
      if (!signal || signal.aborted || running.current.has(key)) return
      running.current.add(key)
      setBusy(new Set(running.current))
      setFailure(null)
      try {
        await action()
      } catch (thrown) {
        if (!signal.aborted) setFailure({ key, message: errorText(thrown, fallback) })
      } finally {
        running.current.delete(key)
        if (!signal.aborted) setBusy(new Set(running.current))
      }
    },
  }
}
