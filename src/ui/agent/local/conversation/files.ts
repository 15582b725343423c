import { errorText } from '#shared/api-error.ts'
import { previewImageType } from '#shared/local-agents/preview-type.ts'
import type { LocalAsset } from '#shared/local-agents/records.ts'
import { sortNewFiles } from '#ui/state/api/attachments.ts'
import type { LocalFileAccess } from '#ui/state/local-agents/client.ts'
import type { FileChoice } from '#ui/state/local-agents/composer-store.ts'

const largestFile = 16 * 1024 * 1024

type LoadPicture = (signal: AbortSignal) => Promise<Blob>

/** Gives the picture of a file that has one, by the same function each time: a new one would load it anew. */
export function createPictureLoaders({ previewLocalAgentFile }: LocalFileAccess) {
  const loaders = new WeakMap<LocalAsset, LoadPicture>()
  return (asset: LocalAsset): LoadPicture | undefined => {
    if (!previewLocalAgentFile || !previewImageType(asset.name, asset.bytes)) return undefined
    return loaders.getOrInsertComputed(asset, () => async (signal) => {
      const { mimeType, bytes } = await previewLocalAgentFile(asset.id)
      signal.throwIfAborted()
      return new Blob([bytes], { type: mimeType })
    })
  }
}

/** Copies files that were dropped or pasted. What cannot be taken, as `folders`, does not hold up the others. */
export async function importFiles(
  files: readonly File[],
  folders: readonly string[],
  room: number,
  importFile: NonNullable<LocalFileAccess['importLocalAgentFile']>,
): Promise<FileChoice> {
  if (files.length > room) throw new Error(`Choose up to ${room} more ${room === 1 ? 'file' : 'files'}`)
  if (files.some(({ size }) => size > largestFile)) throw new Error('Choose files no larger than 16 MB')
  const imported: LocalAsset[] = []
  let error = sortNewFiles([], folders).refusal ?? undefined
  for (const file of files) {
    try {
      imported.push(await importFile({ name: file.name, bytes: await file.bytes() }))
    } catch (reason) {
      error ??= errorText(reason, `${file.name} could not be added.`)
    }
  }
  return { files: imported, error }
}
