import { isNetworkFailure } from '#bridge/wire.ts'
import { isApiStatus, TavApiError } from '#shared/api-error.ts'
import { pause } from '#shared/clock.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { PreparedAttachment, StoredAttachment } from '#ui/state/api/clients/inputs.ts'
import { withPartUploadSlot } from './part-slots.ts'
import { type AttachmentUploadSession, createUploadSession } from './upload-session.ts'

export type AttachmentsApi = Pick<
  ApiClient['conversations'],
  'prepareAttachment' | 'uploadAttachmentPart' | 'completeAttachment'
>

export interface UploadScope {
  readonly organizationId: string
  readonly agentId: string
  readonly requesterUserId?: string | undefined
}

export interface UploadOptions {
  readonly signal?: AbortSignal | undefined
  readonly session?: AttachmentUploadSession | undefined
  /** Called with the number of bytes that the service has. */
  readonly onProgress?: ((bytes: number) => void) | undefined
}

interface PartOptions extends UploadOptions {
  readonly concurrency?: number
  readonly attempts?: number
  readonly wait?: (ms: number, signal: AbortSignal) => Promise<void>
}

function isWorthRetrying(error: unknown): boolean {
  if (!(error instanceof TavApiError)) return isNetworkFailure(error)
  return error.status === 408 || error.status === 429 || error.status >= 500
}

export async function uploadAttachmentParts(
  client: AttachmentsApi,
  scope: UploadScope,
  file: File,
  {
    signal,
    onProgress,
    session = createUploadSession(),
    concurrency = 2,
    attempts = 3,
    wait = pause,
  }: PartOptions = {},
): Promise<StoredAttachment> {
  const failure = new AbortController()
  const stop = signal ? AbortSignal.any([signal, failure.signal]) : failure.signal
  const { stored } = session

  const sendPart = async ({ id, part_size }: PreparedAttachment, index: number) => {
    const bytes = file.slice(index * part_size, (index + 1) * part_size)
    for (let attempt = 1; ; attempt++) {
      try {
        return await withPartUploadSlot(
          () => client.uploadAttachmentPart({ ...scope, attachmentId: id, index, bytes, signal: stop }),
          stop,
        )
      } catch (error) {
        if (stop.aborted || attempt >= attempts || !isWorthRetrying(error)) throw error
        await wait(attempt * 1000, stop)
      }
    }
  }

  const sendParts = async (attachment: PreparedAttachment) => {
    const { part_size, part_count } = attachment
    const sizeOf = (index: number) => Math.min(part_size, file.size - index * part_size)
    const missing = Array.from({ length: part_count }, (_, index) => index).filter((index) => !stored.has(index))
    let sent = [...stored].reduce((sum, index) => sum + sizeOf(index), 0)
    onProgress?.(sent)

    const work = async () => {
      for (let index = missing.shift(); index !== undefined; index = missing.shift()) {
        await sendPart(attachment, index)
        // After a failure elsewhere the session may already have begun anew.
        stop.throwIfAborted()
        stored.add(index)
        sent += sizeOf(index)
        onProgress?.(sent)
      }
    }
    const workers = Array.from({ length: Math.min(concurrency, missing.length) }, () =>
      work().catch((error: unknown) => {
        failure.abort(error)
        throw error
      }),
    )
    await Promise.all(workers)
  }

  try {
    signal?.throwIfAborted()
    session.attachment ??= await client.prepareAttachment({
      ...scope,
      file: { file_name: file.name, content_type: file.type || 'application/octet-stream', byte_size: file.size },
      signal,
    })
    await sendParts(session.attachment)
    signal?.throwIfAborted()
    const result = await client.completeAttachment({ ...scope, attachmentId: session.attachment.id, signal })
    if (result.status !== 'ready') throw new Error(`${file.name} didn’t finish uploading.`)
    return result
  } catch (error) {
    signal?.throwIfAborted()
    if (session.attachment && (isApiStatus(error, 404) || isApiStatus(error, 422))) {
      session.attachment = undefined
      stored.clear()
    }
    throw error
  }
}
