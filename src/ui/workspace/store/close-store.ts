import type { WorkspaceController } from '#ui/state/controller/types.ts'

export const storeButtonId = 'desktop-store-button'

export function closeStore(workspace: WorkspaceController): void {
  workspace.setStoreOpen(false)
  // From there the composer takes the keyboard, when there is one.
  document.getElementById(storeButtonId)?.focus()
}

/** Opens the Store, or closes it when it is open. */
export function toggleStore(workspace: WorkspaceController): void {
  if (workspace.getShellSnapshot().storeOpen) return closeStore(workspace)
  workspace.closeCreation()
  workspace.setStoreOpen(true)
}
