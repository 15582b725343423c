import { createSnapshotStore, type SnapshotStore } from '#shared/snapshot-store.ts'

/** Something that a person has switched on for this computer. It outlives the application. */
export function createStoredFlag(storageKey: string): SnapshotStore<boolean> {
  const read = () => {
    try {
      return localStorage.getItem(storageKey) === '1'
    } catch {
      return false
    }
  }
  const store = createSnapshotStore(read())
  // Another window has changed it.
  addEventListener('storage', ({ key }) => {
    if (key === storageKey || key === null) store.set(read())
  })
  return {
    ...store,
    set(isOn) {
      try {
        if (isOn) localStorage.setItem(storageKey, '1')
        else localStorage.removeItem(storageKey)
      } catch {
        // It holds until the page ends.
      }
      store.set(isOn)
    },
  }
}
