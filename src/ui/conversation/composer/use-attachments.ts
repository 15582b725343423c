import { useEffect, useState, useSyncExternalStore } from 'react'
import { errorText } from '#shared/api-error.ts'
import {
  type Attachment,
  type AttachmentDraft,
  checkNewAttachments,
  createAttachmentDrafts,
  isAttachmentDraft,
  sortNewFiles,
} from '#ui/state/api/attachments.ts'
import { createDraftUploads } from './draft-uploads.ts'
import { type DraftUpdate, shownAttachments, takesNoFiles } from './send-rules.ts'
import type { UploadAttachment } from './uploads/attachment-uploader.ts'

/** The files of a draft, each of which uploads as soon as it is added. */
export function useAttachments({
  stored = [],
  onChange,
  upload,
}: {
  stored: readonly Attachment[] | undefined
  onChange: (update: DraftUpdate) => void
  upload: UploadAttachment | undefined
}) {
  const [error, setError] = useState<string | null>(null)
  const [uploads] = useState(createDraftUploads)
  const sentBytes = useSyncExternalStore(uploads.subscribe, uploads.getSnapshot)
  useEffect(() => () => uploads.stop(), [uploads])

  const change = (next: (attachments: readonly Attachment[]) => readonly Attachment[]) =>
    onChange((draft) => ({ ...draft, attachments: next(draft.attachments ?? []) }))
  const changeDraft = (id: string, values: Partial<AttachmentDraft>) =>
    change((current) =>
      current.map((attachment) =>
        isAttachmentDraft(attachment) && attachment.id === id ? { ...attachment, ...values } : attachment,
      ),
    )
  const start = (id: string, file: File, uploadFile: UploadAttachment) =>
    uploads.start(id, file, uploadFile, (outcome) => changeDraft(id, { error: undefined, ...outcome }))

  return {
    attachments: shownAttachments(stored, sentBytes),
    sentBytes,
    error,
    clearError: () => setError(null),

    add(files: readonly File[], folders?: readonly string[]) {
      if (!upload) return setError(takesNoFiles)
      const { taken, refusal } = sortNewFiles(files, folders)
      setError(refusal)
      if (taken.length === 0) return
      try {
        checkNewAttachments(stored, taken)
      } catch (reason) {
        return setError(errorText(reason, 'Could not add files.'))
      }
      const added = createAttachmentDrafts(taken)
      change((current) => [...current, ...added])
      for (const { id, file } of added) if (file) start(id, file, upload)
    },

    retry({ id }: AttachmentDraft, file: File) {
      if (!upload) return
      setError(null)
      changeDraft(id, { status: 'uploading', error: undefined })
      start(id, file, upload)
    },

    remove(index: number) {
      setError(null)
      const removed = stored[index]
      if (removed && isAttachmentDraft(removed)) uploads.forget(removed.id)
      change((current) => current.toSpliced(index, 1))
    },
  }
}
