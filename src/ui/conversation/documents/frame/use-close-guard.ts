import { useCallback, useRef, useState, useSyncExternalStore } from 'react'
import type { DraftSaver } from './draft-saver.ts'

/**
 * Calls back when the document may go: it is saved, or the person gives it up. Only the latest wish counts, and with it
 * the ones before that it `joins`.
 */
export type LeaveDocument = (callback: () => void, joins?: boolean) => void

export function useCloseGuard(saver: DraftSaver) {
  const wish = useRef<(() => void) | null>(null)
  const [isAsking, setIsAsking] = useState(false)
  const isPending = useSyncExternalStore(saver.state.subscribe, () => saver.state.getSnapshot().isPending)
  // Meanwhile it could be saved after all.
  if (isAsking && !isPending) setIsAsking(false)

  const fulfil = useCallback(() => {
    const callback = wish.current
    wish.current = null
    callback?.()
  }, [])
  const close = useCallback<LeaveDocument>(
    (callback, joins = false) => {
      const { isPending, error } = saver.state.getSnapshot()
      const earlier = joins ? wish.current : null
      const latest = () => {
        earlier?.()
        callback()
      }
      wish.current = latest
      if (!isPending) return fulfil()
      if (error) return setIsAsking(true)
      void saver.save().then(() => {
        if (wish.current !== latest) return
        if (saver.state.getSnapshot().isPending) setIsAsking(true)
        else fulfil()
      })
    },
    [saver, fulfil],
  )
  return {
    isAsking,
    close,
    keepEditing() {
      wish.current = null
      setIsAsking(false)
    },
    discard() {
      setIsAsking(false)
      saver.discard()
      fulfil()
    },
  }
}
