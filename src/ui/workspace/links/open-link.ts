import { errorText } from '#shared/api-error.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'

/** Why the last link stayed closed. */
export const linkFailure = createSnapshotStore<string | null>(null)

/** Opens an address in the person's browser. */
export function openLink(url: string): void {
  linkFailure.set(null)
  pageBridge
    .openExternal?.(url)
    .catch((error: unknown) => linkFailure.set(errorText(error, 'The link could not be opened.')))
}
