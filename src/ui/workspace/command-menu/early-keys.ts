import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import { type EarlyKeys, followKeysBeforePage, noKeys, takeKey, withKey } from './typed-keys.ts'

/**
 * What is typed while the menu is still on its way, to begin its search with. The letters would otherwise go into the
 * message box, and Enter would send them.
 */
export function useEarlyKeys(isOpen: boolean, isThere: boolean, onOpenChange: (open: boolean) => void): EarlyKeys {
  const [keys, setKeys] = useState(noKeys)
  if (!isOpen && keys !== noKeys) setKeys(noKeys)
  const openWith = useEffectEvent((typed: EarlyKeys) => {
    setKeys(typed)
    onOpenChange(true)
  })
  useEffect(() => followKeysBeforePage((typed) => openWith(typed)), [])
  useLayoutEffect(() => {
    if (!isOpen || isThere) return
    const end = new AbortController()
    const hold = (event: KeyboardEvent) => {
      const key = takeKey(event)
      if (key === 'Escape') onOpenChange(false)
      else if (key !== null) setKeys((earlier) => withKey(earlier, key))
    }
    addEventListener('keydown', hold, { capture: true, signal: end.signal })
    return () => end.abort()
  }, [isOpen, isThere, onOpenChange])
  return keys
}
