import { type Clock, pause } from '#shared/clock.ts'
import type { ApiClient } from '../api/api-client.ts'
import type { DraftRecord } from '../cache/rows.ts'
import { followRows } from '../cache/follow-rows.ts'
import type { WorkspaceCache } from '../cache/types.ts'
import { deliverInput } from '../delivery/deliver-input.ts'
import { isInputRefused } from '../delivery/refusal.ts'
import { type DeliveryApi, isRunReceipt } from '../delivery/types.ts'
import { composerOfDraft, mergeIntoComposer } from './composer.ts'
import { isThreadDeleted, type ThreadReturns } from './deleted-thread.ts'
import { saveQuietly } from './local-save.ts'

export interface HeldMessagesOptions {
  readonly cache: WorkspaceCache
  readonly api: DeliveryApi & Pick<ApiClient['conversations'], 'read'>
  readonly clock: Clock
  /** The conversation of this draft is open, and confirms its message itself. */
  isOpen(draftId: string): boolean
  readonly returns: ThreadReturns
}

export interface HeldMessages {
  /** Another conversation is open. */
  viewChanged(): void
  stop(): void
}

const firstPauseMs = 15_000
const longestPauseMs = 10 * 60_000

/** Delivers what waits in the drafts of conversations that the person has left, each message under its own key. */
export function deliverHeldMessages({ cache, api, clock, isOpen, returns }: HeldMessagesOptions): HeldMessages {
  const running = new Map<string, AbortController>()
  const mayGo = ({ id, operation }: DraftRecord) => Boolean(operation) && !isOpen(id) && !cache.draftSenders.isTaken(id)

  async function settle(id: string, signal: AbortSignal): Promise<void> {
    const input = cache.getDraft(id)?.operation
    if (!input) return
    let change: Partial<DraftRecord>
    try {
      const receipt = await deliverInput(api, input, { signal, runtime: clock, recover: true })
      change = isRunReceipt(receipt) ? { receipt, acceptedAt: clock.now() } : { receipt: null, acceptedAt: null }
    } catch (error) {
      if (isInputRefused(error, { retry: true })) change = mergeIntoComposer(input, composerOfDraft(cache.getDraft(id)))
      else if (!(await isThreadDeleted(api, input, error)) || signal.aborted) throw error
      else if (!returns.giveBack(cache, input)) throw error
      else change = { text: '', attachments: [] }
    }
    const draft = cache.getDraft(id)
    if (signal.aborted || draft?.operation?.key !== input.key) return
    saveQuietly(cache.saveDraft({ ...draft, ...change, operation: null }), 'Draft')
  }

  async function deliver(id: string): Promise<void> {
    const own = new AbortController()
    running.set(id, own)
    for (let wait = firstPauseMs; !own.signal.aborted; wait = Math.min(wait * 2, longestPauseMs)) {
      try {
        await settle(id, own.signal)
        break
      } catch {
        // The service may take it later. Until then its row says that it waits.
        await pause(wait, own.signal, clock).catch(() => undefined)
      }
    }
    if (running.get(id) === own) running.delete(id)
  }

  function review(drafts: readonly DraftRecord[] = cache.drafts.toArray): void {
    for (const draft of drafts) {
      const { id } = draft
      if (!mayGo(draft)) {
        running.get(id)?.abort()
        running.delete(id)
      } else if (!running.has(id)) void deliver(id)
    }
  }

  function viewChanged(): void {
    review()
    returns.viewChanged()
  }

  const stops = [
    followRows(cache.drafts, (changes) =>
      review(changes.map(({ type, value }) => (type === 'delete' ? { ...value, operation: null } : value))),
    ),
    cache.draftSenders.onFree(viewChanged),
  ]
  viewChanged()
  return {
    viewChanged,
    stop() {
      for (const stop of stops) stop()
      for (const own of running.values()) own.abort()
      running.clear()
    },
  }
}
