import { errorText } from '#shared/api-error.ts'
import type { LocalAsset } from '#shared/local-agents/records.ts'
import { readableFileName } from '#ui/base/common/file-name.tsx'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { AttachmentFileTile, AttachmentList } from '#ui/conversation/images/attachments.tsx'
import { AgentImageThumbnail } from '#ui/conversation/images/image-tile.tsx'
import type { LocalFileAccess } from '#ui/state/local-agents/client.ts'
import type { createPictureLoaders } from './files.ts'

export interface LocalAttachmentListProps {
  files: readonly LocalAsset[] | undefined
  access: LocalFileAccess
  pictureOf: ReturnType<typeof createPictureLoaders>
  onError: (error: string | null) => void
}

/** The files of a message. Each can be saved elsewhere. */
export function LocalAttachmentList({ files, access, pictureOf, onError }: LocalAttachmentListProps) {
  if (!files?.length) return null
  const save = ({ id, name }: LocalAsset) =>
    access.saveLocalAgentFile &&
    onFirstClick(() => {
      onError(null)
      access
        .saveLocalAgentFile?.(id)
        .catch((error: unknown) => onError(errorText(error, `${readableFileName(name)} could not be saved.`)))
    })
  return (
    <AttachmentList>
      {files.map((file) => {
        const load = pictureOf(file)
        const tile = <AttachmentFileTile name={file.name} onDownload={save(file)} />
        return (
          <li key={file.id}>
            {load ? (
              <AgentImageThumbnail
                label={file.name}
                load={load}
                resource={{ owner: pictureOf, key: file.id }}
                onDownload={save(file)}
                fallback={tile}
              />
            ) : (
              tile
            )}
          </li>
        )
      })}
    </AttachmentList>
  )
}
