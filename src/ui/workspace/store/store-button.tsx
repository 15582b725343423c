import { IconButton } from '#ui/base/kit/button.tsx'
import { Store } from '#ui/base/kit/icons/registry.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { storeButtonId, toggleStore } from './close-store.ts'

export function StoreButton() {
  const { workspace } = useWorkspace()
  const isOpen = useShell((snapshot) => snapshot.storeOpen)
  const isReady = useShell(({ data }) => data !== null)
  return (
    <IconButton
      id={storeButtonId}
      icon={Store}
      label="Store"
      title="Plugins, MCPs and configuration"
      size="compact"
      pressed={isOpen}
      disabled={!isReady}
      onClick={() => toggleStore(workspace)}
    />
  )
}
