import { isApiStatus } from '#shared/api-error.ts'
import { conversationKey, mainConversation } from '#shared/keys.ts'
import type { ApiClient } from '../api/api-client.ts'
import type { WorkspaceCache } from '../cache/types.ts'
import { joinParagraphs } from '../conversation/messages.ts'
import type { PendingInput } from '../delivery/types.ts'
import { composerOfDraft, currentDraft, isComposerLocked, mergeIntoComposer } from './composer.ts'
import { saveQuietly } from './local-save.ts'
import { messageReturned } from './reply-error.ts'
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
  /** Another conversation is open. */
  viewChanged(): void
}

/** A message to a thread that was deleted goes on in the main conversation of its agent, where the person finds it. */
export function createThreadReturns(state: ControllerState): ThreadReturns {
  /** Agents that got something back while the person was elsewhere. */
  const untold = new Set<string>()
  const isOpen = (agentId: string) =>
    state.agentId === agentId && state.getSnapshot().conversationId === mainConversation

  return {
    giveBack(cache, input) {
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
    },
    viewChanged() {
      const { agentId } = state
      if (agentId !== null && isOpen(agentId) && untold.delete(agentId)) state.publish({ error: messageReturned })
    },
  }
}
