import type { PreparedAttachment } from '#ui/state/api/clients/inputs.ts'

/** What the service already has of one file. A retry goes on from there. */
export interface AttachmentUploadSession {
  attachment?: PreparedAttachment | undefined
  readonly stored: Set<number>
}

export function createUploadSession(): AttachmentUploadSession {
  return { stored: new Set() }
}
