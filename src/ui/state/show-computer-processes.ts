import { useSyncExternalStore } from 'react'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'

const storageKey = 'quillmar.showComputerProcesses'

function isStored(): boolean {
  try {
    return localStorage.getItem(storageKey) === '1'
  } catch {
    return false
  }
}

const store = createSnapshotStore(isStored())

/** Whether the side panel offers what runs on an agent's computer: few people want to know. */
export const showComputerProcessesStore: ReadableStore<boolean> & { set(isShown: boolean): void } = {
  ...store,
  set(isShown) {
    try {
      if (isShown) localStorage.setItem(storageKey, '1')
      else localStorage.removeItem(storageKey)
    } catch {
      // It holds until the page ends.
    }
    store.set(isShown)
  },
}

export const useShowComputerProcesses = (): boolean => useSyncExternalStore(store.subscribe, store.getSnapshot)
