import type { UpdateStatus } from '#bridge/records.ts'

/** Only a finished download, or a failure that can be tried again, is worth a button. */
export function updateNeedsAction(status: UpdateStatus): boolean {
  return status.state === 'ready' || (status.state === 'error' && Boolean(status.availableVersion))
}
