import { useLayoutEffect, useState } from 'react'

export interface EarlyKeys {
  readonly letters: string
  /** Enter followed: the person has chosen already. */
  readonly isEntered: boolean
}

const noKeys: EarlyKeys = { letters: '', isEntered: false }

/**
 * What is typed while the menu is still on its way, to begin its search with. The letters would otherwise go into the
 * message box, and Enter would send them.
 */
export function useEarlyKeys(isOpen: boolean, isThere: boolean, onOpenChange: (open: boolean) => void): EarlyKeys {
  const [keys, setKeys] = useState(noKeys)
  if (!isOpen && keys !== noKeys) setKeys(noKeys)
  useLayoutEffect(() => {
    if (!isOpen || isThere) return
    const end = new AbortController()
    const hold = (event: KeyboardEvent) => {
      const { key, ctrlKey, metaKey, altKey } = event
      if (ctrlKey || metaKey || altKey) return
      event.preventDefault()
      event.stopPropagation()
      if (key === 'Escape') onOpenChange(false)
      else setKeys((earlier) => withKey(earlier, key))
    }
    addEventListener('keydown', hold, { capture: true, signal: end.signal })
    return () => end.abort()
  }, [isOpen, isThere, onOpenChange])
  return keys
}

function withKey(keys: EarlyKeys, key: string): EarlyKeys {
  const { letters, isEntered } = keys
  if (isEntered) return keys
  if (key === 'Enter') return { letters, isEntered: true }
  if (key === 'Backspace') return { letters: letters.slice(0, -1), isEntered }
  return key.length === 1 ? { letters: letters + key, isEntered } : keys
}
