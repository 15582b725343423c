import { errorText } from '#shared/api-error.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'
import { lastFailure } from '../last-failure.ts'
import { conversationScopeKey } from '../scope.ts'

/** Opens an address in the person's browser. */
export function openOutside(workspace: WorkspaceController, url: string): void {
  const scope = conversationScopeKey(workspace.getShellSnapshot())
  lastFailure.set(null)
  pageBridge
    .openExternal?.(url)
    .catch((error: unknown) => lastFailure.set({ scope, message: errorText(error, 'The link could not be opened.') }))
}
