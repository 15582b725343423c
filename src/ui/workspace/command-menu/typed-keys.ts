import { createSnapshotStore } from '#shared/snapshot-store.ts'

/** What was typed for the command menu before it was there. */
export interface EarlyKeys {
  readonly letters: string
  /** Enter followed: the person has chosen already. */
  readonly isEntered: boolean
}

export const noKeys: EarlyKeys = { letters: '', isEntered: false }

/** Typed before the page itself stood, until the menu opens with it. */
export const keysBeforePage = createSnapshotStore<EarlyKeys | null>(null)

/** Opens the menu as soon as somebody has asked for it so early. */
export function followKeysBeforePage(open: (keys: EarlyKeys) => void): () => void {
  const take = () => {
    const keys = keysBeforePage.getSnapshot()
    if (!keys) return
    keysBeforePage.set(null)
    open(keys)
  }
  take()
  return keysBeforePage.subscribe(take)
}

/** Keeps a key from whatever has the focus, unless it is a shortcut. */
export function takeKey(event: KeyboardEvent): string | null {
  if (event.ctrlKey || event.metaKey || event.altKey) return null
  event.preventDefault()
  event.stopPropagation()
  return event.key
}

export function withKey(keys: EarlyKeys, key: string): EarlyKeys {
  const { letters, isEntered } = keys
  if (isEntered) return keys
  if (key === 'Enter') return { letters, isEntered: true }
  if (key === 'Backspace') return { letters: letters.slice(0, -1), isEntered }
  return key.length === 1 ? { letters: letters + key, isEntered } : keys
}
