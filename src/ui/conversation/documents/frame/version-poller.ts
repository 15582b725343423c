import { isAccessLost } from '#shared/api-error.ts'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import type { CommentThread } from '../editor/threads.ts'
import type { DocumentSource } from './document-source.ts'
import type { DraftSaver, NewerVersion } from './draft-saver.ts'
import { judgeVersion } from './judge-version.ts'

export const docPollIntervalMs = 4000

interface VersionPollerOptions {
  readonly source: DocumentSource
  readonly saver: DraftSaver
  /** The text cannot take a change now. */
  readonly isBusy: () => boolean
  readonly replay: (newer: NewerVersion) => Promise<void>
  readonly merge: () => (threads: readonly CommentThread[]) => void
}

/** Looks for what others wrote, while the person can see it. Returns the function that ends it. */
export function followVersions({ source, saver, isBusy, replay, merge }: VersionPollerOptions): () => void {
  const { latest } = source
  if (!latest) return () => {}
  return pollWhileVisible(async (signal) => {
    const mergeServed = merge()
    const found = await latest(signal).catch((failure: unknown) => {
      if (isAccessLost(failure)) saver.lost(failure)
      throw failure
    })
    const { isSaving, error } = saver.state.getSnapshot()
    if (signal.aborted || isSaving || isBusy()) return
    mergeServed(found.threads)
    const verdict = judgeVersion(found, saver)
    if (verdict.action === 'adopt') saver.adopt(found)
    else if (verdict.action === 'offer') saver.offer(verdict.newer)
    else if (verdict.action === 'replay') await replay(verdict.newer)
    else if (error?.isUnreached) void saver.retry()
  }, docPollIntervalMs)
}
