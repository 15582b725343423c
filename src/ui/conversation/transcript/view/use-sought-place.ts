import { type RefObject, use, useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { TranscriptContext } from './transcript-context.ts'

const never = () => () => {}

/** For the place of a request or a run in a transcript. A reader who came for it finds the conversation open there. */
export function useSoughtPlace(id: string): RefObject<HTMLDivElement | null> {
  const place = useRef<HTMLDivElement>(null)
  const { sought, onSought, followEnd } = use(TranscriptContext) ?? {}
  const isSought = useSyncExternalStore(sought?.subscribe ?? never, () => sought?.getSnapshot() === id)
  useLayoutEffect(() => {
    if (!isSought || !place.current) return
    followEnd?.openAt(place.current)
    onSought?.(place.current)
  }, [isSought, onSought, followEnd])
  return place
}
