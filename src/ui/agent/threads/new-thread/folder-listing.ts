import { pause } from '#shared/clock.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'

type FoldersApi = Pick<ApiClient['conversations'], 'startFolderListing' | 'folderListing'>

export type FolderAnswer =
  | { readonly ok: true; readonly path: string; readonly folders: readonly string[] }
  /** `isUnable`: the computer cannot list folders at all. */
  | { readonly ok: false; readonly isUnable: boolean; readonly error: string }

const noAnswer = 'The computer did not answer.'
const unableCodes: readonly unknown[] = ['unsupported_provider', 'desktop_unavailable']

/** Asks a person's computer for the folders in one of its folders. */
export async function runFolderListing(
  api: FoldersApi,
  { organizationId, deviceId, path }: { organizationId: string; deviceId: string; path: string },
  signal: AbortSignal,
  { intervalMs = 150, timeoutMs = 5000 } = {},
): Promise<FolderAnswer> {
  const deadline = Date.now() + timeoutMs
  const call = { organizationId, deviceId, signal }
  let listing = await api.startFolderListing({ ...call, body: { key: crypto.randomUUID(), path } })
  while (listing.state === 'queued' || listing.state === 'claimed') {
    if (Date.now() >= deadline) return { ok: false, isUnable: false, error: noAnswer }
    await pause(intervalMs, signal)
    listing = await api.folderListing({ ...call, listingId: listing.id })
  }
  if (listing.state === 'completed' && listing.path)
    return { ok: true, path: listing.path, folders: listing.folders ?? [] }
  return { ok: false, isUnable: unableCodes.includes(listing.code), error: listing.error ?? noAnswer }
}
