import { type Attachment, isAttachmentDraft } from '../api/attachments.ts'
import { isInlineImageType } from '#shared/inline-media.ts'

export interface LocalImage {
  readonly index: number
  readonly filename: string
  readonly mime_type: string
  /** Base64 text, or the file that the person chose. */
  readonly content: string | File
}

export interface OptimisticAttachments {
  readonly files: { filename: string }[]
  readonly localImages: readonly LocalImage[]
}

/** The members of a send body that name or carry the files. */
export function inputAttachmentPayload(attachments: readonly Attachment[] = []): Record<string, unknown> {
  if (attachments.length === 0) return {}
  if (attachments.every(isAttachmentDraft)) {
    return { attachment_ids: attachments.flatMap(({ attachmentId }) => attachmentId ?? []) }
  }
  return {
    attachments: attachments.flatMap((attachment) => {
      if (isAttachmentDraft(attachment)) return []
      const { fileName, mimeType, content } = attachment
      return [{ fileName, mimeType, content }]
    }),
  }
}

/** What the row of an input that is still being sent shows of its files. */
export function optimisticAttachmentFields(attachments: readonly Attachment[]): OptimisticAttachments {
  const files: { filename: string }[] = []
  const localImages: LocalImage[] = []
  for (const attachment of attachments) {
    const { fileName: filename, mimeType: mime_type } = attachment
    const content = isAttachmentDraft(attachment) ? attachment.file : attachment.content
    if (content && isInlineImageType(mime_type)) {
      localImages.push({ index: localImages.length, filename, mime_type, content })
    } else {
      files.push({ filename })
    }
  }
  return { files, localImages }
}
