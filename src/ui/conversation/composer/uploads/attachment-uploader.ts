import type { StoredAttachment } from '#ui/state/api/clients/inputs.ts'
import type { AttachmentsApi, UploadOptions, UploadScope } from './upload-parts.ts'
import { type AttachmentUploadSession, createUploadSession } from './upload-session.ts'

export type UploadAttachment = (file: File, options: UploadOptions) => Promise<StoredAttachment>

/** Kept beside the file itself, so that an upload goes on where it was even when its composer was closed meanwhile. */
const sessionsOfFiles = new WeakMap<File, Map<string, AttachmentUploadSession>>()

export function createAttachmentUploader(client: AttachmentsApi, scope: UploadScope): UploadAttachment {
  const scopeKey = JSON.stringify([scope.organizationId, scope.agentId, scope.requesterUserId])
  return async (file, options) => {
    const sessions = sessionsOfFiles.getOrInsertComputed(file, () => new Map())
    const session = sessions.getOrInsertComputed(scopeKey, () => options.session ?? createUploadSession())
    // The first view does without it.
    const { uploadAttachmentParts } = await import('./upload-parts.ts')
    const attachment = await uploadAttachmentParts(client, scope, file, { ...options, session })
    sessions.delete(scopeKey)
    return attachment
  }
}
