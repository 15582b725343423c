import { useSyncExternalStore } from 'react'
import { lazily } from '#shared/lazily.ts'
import { createStoredFlag } from '#ui/base/common/stored-flag.ts'
import { useMediaQuery } from '../chrome/use-media-query.ts'

/** Holds for every conversation. */
const pin = lazily(() => createStoredFlag('quillmar:activity-pinned'))

export const setActivityPinned = (isPinned: boolean): void => pin().set(isPinned)

/** Whether the activity stands beside the conversation: it is pinned there, and the window has room. */
export function useActivityPin(isSidePanelOpen: boolean): boolean {
  const isPinned = useSyncExternalStore(pin().subscribe, pin().getSnapshot)
  const hasRoom = useMediaQuery(isSidePanelOpen ? '(min-width: 1600px)' : '(min-width: 1200px)')
  return isPinned && hasRoom
}
