import { useSyncExternalStore } from 'react'
import { createStoredFlag } from '#ui/base/common/stored-flag.ts'

/** Whether the side panel offers what runs on an agent's computer: few people want to know. */
export const showComputerProcessesStore = createStoredFlag('quillmar.showComputerProcesses')

export const useShowComputerProcesses = (): boolean =>
  useSyncExternalStore(showComputerProcessesStore.subscribe, showComputerProcessesStore.getSnapshot)
