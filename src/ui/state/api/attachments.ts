import { inlineImageMaxBytes } from '#shared/inline-media.ts'

/** One file that is being, or has been, uploaded. */
export interface AttachmentDraft {
  /** Known to this page only. */
  id: string
  fileName: string
  mimeType: string
  byteSize: number
  status: 'uploading' | 'ready' | 'failed'
  /** The service's id, once the upload is complete. */
  attachmentId?: string
  error?: string
  /** The bytes to upload. They are never stored. */
  file?: File
}

/** A file whose bytes travel inside the message, as base64. */
export interface InlineAttachment {
  fileName: string
  mimeType: string
  content: string
}

export type Attachment = AttachmentDraft | InlineAttachment

export const attachmentLimits = { count: 20, totalBytes: 2 * 1024 ** 3 } as const

export function isAttachmentDraft(attachment: Attachment): attachment is AttachmentDraft {
  return 'status' in attachment
}

export function attachmentByteSize(attachment: Attachment): number {
  if (isAttachmentDraft(attachment)) return attachment.byteSize
  const { content } = attachment
  const padding = content.endsWith('==') ? 2 : content.endsWith('=') ? 1 : 0
  return (content.length * 3) / 4 - padding
}

const total = (sizes: readonly number[]): number => sizes.reduce((sum, size) => sum + size, 0)

const namedRefusals = 3

/** Parts what can be attached from what cannot: `folders` by name, and empty files. The refusal says which. */
export function sortNewFiles(files: readonly File[], folders: readonly string[] = []) {
  const refusals = [
    ...folders.map((name) => `${name} is a folder.`),
    ...files.filter(({ size }) => size === 0).map(({ name }) => `${name} is empty.`),
  ]
  const more = refusals.length - namedRefusals
  const said = [...refusals.slice(0, namedRefusals), ...(more > 0 ? [`${more} more can’t be attached.`] : [])]
  return { taken: files.filter(({ size }) => size > 0), refusal: said.length > 0 ? said.join(' ') : null }
}

/** Throws what the person should read when the files cannot join those already attached. */
export function checkNewAttachments(attached: readonly Attachment[], files: readonly File[]): void {
  if (!attached.every(isAttachmentDraft)) throw new Error('Send or remove the files already attached first.')
  if (attached.length + files.length > attachmentLimits.count) {
    throw new Error(`Attach up to ${attachmentLimits.count} files.`)
  }
  if (total(attached.map(attachmentByteSize)) + total(files.map((file) => file.size)) > attachmentLimits.totalBytes) {
    throw new Error('Attachments must total 2 GB or less.')
  }
}

export function createAttachmentDrafts(files: readonly File[]): AttachmentDraft[] {
  return files.map((file) => ({
    id: crypto.randomUUID(),
    fileName: file.name,
    mimeType: file.type || 'application/octet-stream',
    byteSize: file.size,
    status: 'uploading',
    file,
  }))
}

/** Why a message with these attachments cannot be sent yet, or null. */
export function attachmentSendBlocker(attachments: readonly Attachment[] = []): string | null {
  const drafts = attachments.filter(isAttachmentDraft)
  if (drafts.some(({ status }) => status === 'uploading')) return 'Wait for files to finish uploading.'
  if (drafts.some(({ status, attachmentId }) => status !== 'ready' || !attachmentId)) {
    return 'Retry or remove files that didn’t upload.'
  }
  const isMixed = drafts.length > 0 && drafts.length < attachments.length
  return isMixed ? 'Remove the older files, then attach them again.' : null
}

/** The attachments that can be sent or stored, without anything that only the running upload needs. */
export function readyAttachments(attachments: readonly Attachment[]): Attachment[] {
  return attachments.flatMap((attachment): Attachment[] => {
    if (!isAttachmentDraft(attachment)) return [attachment]
    const { id, fileName, mimeType, byteSize, status, attachmentId } = attachment
    return status === 'ready' && attachmentId ? [{ id, fileName, mimeType, byteSize, status, attachmentId }] : []
  })
}

/** A message draft as it may be stored: a local file object cannot be. */
export function stripAttachmentFiles<Draft extends { attachments?: readonly Attachment[] }>(draft: Draft): Draft {
  const { attachments } = draft
  const holdsFile = attachments?.some((attachment) => isAttachmentDraft(attachment) && attachment.file)
  return attachments && holdsFile ? { ...draft, attachments: readyAttachments(attachments) } : draft
}

/** All chunks of an image from the library. The answer need not tell its length, so the bytes are counted here. */
export async function readInlineImageChunks(
  stream: ReadableStream<Uint8Array<ArrayBuffer>>,
): Promise<Uint8Array<ArrayBuffer>[]> {
  const chunks: Uint8Array<ArrayBuffer>[] = []
  let byteCount = 0
  // Leaving the loop early cancels the stream.
  for await (const chunk of stream) {
    byteCount += chunk.byteLength
    if (byteCount > inlineImageMaxBytes) throw new Error('This Library image is too large to show inline')
    chunks.push(chunk)
  }
  return chunks
}

export function contentDispositionFilename(header: string | null | undefined): string | null {
  if (!header) return null
  const extended = /(?:^|;)\s*filename\*\s*=\s*UTF-8''([^;]*)/i.exec(header)?.[1]
  const quoted = /(?:^|;)\s*filename\s*=\s*"([^"]*)"/i.exec(header)?.[1]
  return (extended && percentDecoded(extended.trim())) || quoted || null
}

function percentDecoded(text: string): string | null {
  try {
    return decodeURIComponent(text)
  } catch {
    return null
  }
}
