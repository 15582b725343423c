import { isApiStatus } from '#shared/api-error.ts'
import { isBlank } from '#shared/checks.ts'
import { conversationKey, mainConversation } from '#shared/keys.ts'
import type { ApiClient } from '../api/api-client.ts'
import type { DraftRecord } from '../cache/rows.ts'
import type { WorkspaceCache } from '../cache/types.ts'
import { joinParagraphs } from '../conversation/messages.ts'
import type { PendingInput } from '../delivery/types.ts'
import { composerOfDraft, currentDraft, isComposerLocked, mergeIntoComposer } from './composer.ts'
import { saveQuietly } from './local-save.ts'
import { messageReturned, threadDeleted } from './reply-error.ts'
import type { ControllerState } from './state.ts'

/** Whether a message found no thread any more, while its agent is still there. */
export async function isThreadDeleted(
  { read }: Pick<ApiClient['conversations'], 'read'>,
  { organizationId, agentId, conversationId }: PendingInput,
  failure: unknown,
): Promise<boolean> {
  // After an earlier attempt, a refusal has lost its type.
  const isMissing = isApiStatus(failure, 404) || isApiStatus((failure as Error).cause, 404)
  if (!isMissing || conversationId === mainConversation) return false
  const call = { organizationId, agentId }
  const refusal = await read({ ...call, conversationId }).then(
    () => null,
    (error: unknown) => error,
  )
  if (!isApiStatus(refusal, 404)) return false
  await read({ ...call, conversationId: mainConversation })
  return true
}

export interface ThreadReturns {
  /** With what was written in the thread since. False while the person cannot write there. */
  giveBack(cache: WorkspaceCache, input: PendingInput): boolean
  /** Another conversation is open, or a thread beside it was closed. */
  viewChanged(): void
}

/** What was written to a deleted thread goes on in the main conversation of its agent, where the person finds it. */
export function createThreadReturns(state: ControllerState): ThreadReturns {
  /** Agents that got something back while the person was elsewhere. */
  const untold = new Set<string>()
  /** By draft, the visit of the main conversation at which its thread was last looked for: once is enough. */
  const lookedFor = new Map<string, number>()
  const isOpen = (agentId: string) =>
    state.agentId === agentId && state.getSnapshot().conversationId === mainConversation

  const giveBack: ThreadReturns['giveBack'] = (cache, input) => {
    const { agentId, conversationId } = input
    const isShown = isOpen(agentId)
    if (isShown && isComposerLocked(state)) return false
    const id = conversationKey(agentId)
    const draft = isShown ? currentDraft(state) : cache.getDraft(id)
    const composers = [cache.getDraft(conversationKey(agentId, conversationId)), draft].map(composerOfDraft)
    const written = mergeIntoComposer(input, {
      text: joinParagraphs(composers.map(({ text }) => text)),
      attachments: composers.flatMap(({ attachments }) => attachments),
    })
    if (isShown) state.publish({ ...written, error: messageReturned })
    else untold.add(agentId)
    // On a full disk it stays in memory. A second try would double it.
    saveQuietly(cache.saveDraft({ ...draft, id, agentId, conversationId: mainConversation, ...written }), 'Draft')
    return true
  }

  /** What was only begun in a thread has no message whose delivery would tell that the thread is gone. */
  async function giveBegunBack(cache: WorkspaceCache, agentId: string): Promise<void> {
    const { selection, api } = state
    const organizationId = state.getSnapshot().organizationId!
    const isBegun = (draft: DraftRecord | undefined): draft is DraftRecord =>
      draft?.agentId === agentId &&
      draft.conversationId !== mainConversation &&
      !draft.operation &&
      !draft.localThread &&
      !cache.draftSenders.isTaken(draft.id) &&
      (!isBlank(draft.text) || Boolean(draft.attachments?.length))
    // Nobody can write in the main conversation until it is read itself. `selecting` is set once this call returns.
    await Promise.resolve()
    await state.selecting
    for (const { id, conversationId } of cache.drafts.toArray.filter(isBegun)) {
      if (state.selection !== selection) return
      if (lookedFor.get(id) === selection) continue
      lookedFor.set(id, selection)
      const nothing: PendingInput = { organizationId, agentId, conversationId, key: '', text: '' }
      try {
        await api.conversations.read({ organizationId, agentId, conversationId })
      } catch (failure) {
        lookedFor.delete(id)
        if (!(await isThreadDeleted(api.conversations, nothing, failure))) continue
        const draft = cache.getDraft(id)
        if (state.selection !== selection || !isBegun(draft) || !giveBack(cache, nothing)) return
        state.publish({ error: threadDeleted })
        saveQuietly(cache.saveDraft({ ...draft, text: '', attachments: [] }), 'Draft')
      }
    }
  }

  return {
    giveBack,
    viewChanged() {
      const { agentId, cache } = state
      if (agentId === null || !cache || !isOpen(agentId)) return
      if (untold.delete(agentId)) state.publish({ error: messageReturned })
      // What the service does not answer now is asked again later.
      giveBegunBack(cache, agentId).catch(() => undefined)
    },
  }
}
