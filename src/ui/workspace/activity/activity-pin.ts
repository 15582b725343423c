import { useSyncExternalStore } from 'react'
import { lazily } from '#shared/lazily.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { useMediaQuery } from '../chrome/use-media-query.ts'

const storageKey = 'quillmar:activity-pinned'

function readPin(): boolean {
  try {
    return localStorage.getItem(storageKey) === '1'
  } catch {
    return false
  }
}

/** Holds for every conversation, and outlives the application. */
const pin = lazily(() => {
  const store = createSnapshotStore(readPin())
  // Another window has changed it.
  addEventListener('storage', ({ key }) => {
    if (key === storageKey || key === null) store.set(readPin())
  })
  return store
})

export function setActivityPinned(isPinned: boolean): void {
  pin().set(isPinned)
  try {
    if (isPinned) localStorage.setItem(storageKey, '1')
    else localStorage.removeItem(storageKey)
  } catch {
    // It holds until the page ends.
  }
}

/** Whether the activity stands beside the conversation: it is pinned there, and the window has room. */
export function useActivityPin(isSidePanelOpen: boolean): boolean {
  const isPinned = useSyncExternalStore(pin().subscribe, pin().getSnapshot)
  const hasRoom = useMediaQuery(isSidePanelOpen ? '(min-width: 1600px)' : '(min-width: 1200px)')
  return isPinned && hasRoom
}
