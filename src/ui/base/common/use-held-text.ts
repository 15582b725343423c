import { useEffect, useState, useSyncExternalStore } from 'react'
import { createHeldText, type HeldTextOptions } from './held-text.ts'

/** The text of one field of a record. `options` are those of the first render, so they must look up what may change. */
export function useHeldText<Version>(options: HeldTextOptions<Version>, savedText: string | undefined) {
  const [held] = useState(() => createHeldText(options))
  useEffect(() => held.savedChanged(), [held, savedText])
  return { ...useSyncExternalStore(held.subscribe, held.getSnapshot), held }
}
