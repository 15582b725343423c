import { TavApiError } from '#shared/api-error.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import type { UploadAttachment } from './uploads/attachment-uploader.ts'
import { type AttachmentUploadSession, createUploadSession } from './uploads/upload-session.ts'

export type UploadOutcome =
  | { readonly status: 'ready'; readonly attachmentId: string }
  | { readonly status: 'failed'; readonly error: string }

/** The running uploads of one composer. The snapshot holds the bytes sent, by draft id. */
export interface DraftUploads extends ReadableStore<ReadonlyMap<string, number>> {
  /** Begins anew, or goes on with what an earlier try has already sent. */
  start(id: string, file: File, upload: UploadAttachment, onSettled: (outcome: UploadOutcome) => void): void
  forget(id: string): void
  stop(): void
}

/** How the browser refuses to read a file that is not the chosen one any more. */
const lostFileErrors = ['NotReadableError', 'NotFoundError']

function uploadErrorText(error: unknown): string {
  if (error instanceof DOMException && lostFileErrors.includes(error.name))
    return 'It was changed or moved. Remove it here and add it again.'
  const isRefusal = error instanceof TavApiError && error.status < 500 && error.status !== 408
  return isRefusal ? error.message : 'Check your connection and retry.'
}

export function createDraftUploads(): DraftUploads {
  const running = new Map<string, AbortController>()
  const sessions = new Map<string, AttachmentUploadSession>()
  const progress = createSnapshotStore<ReadonlyMap<string, number>>(new Map())

  const report = (id: string, bytes: number) => progress.set(new Map(progress.getSnapshot()).set(id, bytes))
  const end = (id: string) => {
    running.get(id)?.abort()
    running.delete(id)
    progress.set(new Map([...progress.getSnapshot()].filter(([other]) => other !== id)))
  }

  return {
    subscribe: progress.subscribe,
    getSnapshot: progress.getSnapshot,

    start(id, file, upload, onSettled) {
      running.get(id)?.abort()
      const current = new AbortController()
      running.set(id, current)
      report(id, 0)
      const settle = (outcome: UploadOutcome) => {
        if (running.get(id) !== current) return
        if (outcome.status === 'ready') sessions.delete(id)
        // First the draft, then the progress: a draft without progress would show as stopped.
        onSettled(outcome)
        end(id)
      }
      upload(file, {
        signal: current.signal,
        session: sessions.getOrInsertComputed(id, createUploadSession),
        onProgress: (bytes) => {
          if (running.get(id) === current) report(id, bytes)
        },
      }).then(
        (stored) => settle({ status: 'ready', attachmentId: stored.id }),
        (error: unknown) => settle({ status: 'failed', error: uploadErrorText(error) }),
      )
    },

    forget(id) {
      end(id)
      sessions.delete(id)
    },

    stop() {
      for (const id of [...running.keys()]) end(id)
    },
  }
}
