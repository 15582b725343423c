import { useLayoutEffect, useState } from 'react'

/**
 * What is typed while the menu is still on its way, to begin its search with. The letters would otherwise go into the
 * message box, and Enter would send them.
 */
export function useEarlyLetters(isOpen: boolean, isThere: boolean, onOpenChange: (open: boolean) => void): string {
  const [letters, setLetters] = useState('')
  if (!isOpen && letters) setLetters('')
  useLayoutEffect(() => {
    if (!isOpen || isThere) return
    const end = new AbortController()
    const hold = (event: KeyboardEvent) => {
      const { key, ctrlKey, metaKey, altKey } = event
      if (ctrlKey || metaKey || altKey) return
      event.preventDefault()
      event.stopPropagation()
      if (key === 'Escape') onOpenChange(false)
      else if (key === 'Backspace') setLetters((text) => text.slice(0, -1))
      else if (key.length === 1) setLetters((text) => text + key)
    }
    addEventListener('keydown', hold, { capture: true, signal: end.signal })
    return () => end.abort()
  }, [isOpen, isThere, onOpenChange])
  return letters
}
