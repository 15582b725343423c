import { useSyncExternalStore } from 'react'
import { lazily } from '#shared/lazily.ts'
import { createStoredFlag } from '#ui/base/common/stored-flag.ts'
import { useShell } from './workspace-context.ts'

const isWanted = lazily(() => createStoredFlag('quillmar.desktop.debug-mode'))

/** Null for whoever does not look after the service. */
export function useDebugMode(): { readonly isOn: boolean; toggle(): void } | null {
  const isSuperadmin = useShell(({ me }) => me?.superadmin === true)
  const isOn = useSyncExternalStore(isWanted().subscribe, isWanted().getSnapshot)
  return isSuperadmin ? { isOn, toggle: () => isWanted().set(!isOn) } : null
}
