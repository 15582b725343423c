import { errorText } from '#shared/api-error.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { conversationScopeKey } from '../scope.ts'

interface Failure {
  /** The conversation that it belongs to, by its `conversationScopeKey`. The others do not tell of it. */
  readonly scope: string | null
  readonly message: string
}

/** What a person wanted last in a conversation, and did not get. */
export const lastFailure = createSnapshotStore<Failure | null>(null)

/** Opens an address in the person's browser. */
export function openOutside(workspace: WorkspaceController, url: string): void {
  const scope = conversationScopeKey(workspace.getShellSnapshot())
  lastFailure.set(null)
  pageBridge
    .openExternal?.(url)
    .catch((error: unknown) => lastFailure.set({ scope, message: errorText(error, 'The link could not be opened.') }))
}
