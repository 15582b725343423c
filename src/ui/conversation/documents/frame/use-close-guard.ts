import { useCallback, useRef, useState, useSyncExternalStore } from 'react'
import type { DraftSaver } from './draft-saver.ts'

/** Lets the document go when its text is saved, or when the person gives it up. Only the latest wish counts. */
export function useCloseGuard(saver: DraftSaver) {
  const wish = useRef<(() => void) | null>(null)
  const [isAsking, setIsAsking] = useState(false)
  const isPending = useSyncExternalStore(saver.state.subscribe, () => saver.state.getSnapshot().isPending)
  // Meanwhile it could be saved after all.
  if (isAsking && !isPending) setIsAsking(false)

  const close = useCallback(
    (callback: () => void) => {
      const { isPending, error } = saver.state.getSnapshot()
      wish.current = callback
      if (!isPending) return callback()
      if (error) return setIsAsking(true)
      void saver.save().then(() => {
        if (wish.current !== callback) return
        if (saver.state.getSnapshot().isPending) setIsAsking(true)
        else callback()
      })
    },
    [saver],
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
      wish.current?.()
    },
  }
}
