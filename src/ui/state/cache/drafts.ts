import { conversationKey } from '#shared/keys.ts'
import { type Attachment, readyAttachments, stripAttachmentFiles } from '../api/attachments.ts'
import { joinParagraphs } from '../conversation/messages.ts'
import type { CacheContext } from './context.ts'
import type { LocalRows } from './local-collections.ts'
import { createLocalThreadDraftStore } from './local-thread-draft.ts'
import type { DraftRecord } from './rows.ts'
import type { LocalThreadDraftStore, WorkspaceCache } from './types.ts'

type DraftOperations = Pick<
  WorkspaceCache,
  'saveDraft' | 'getDraft' | 'subscribeDraftAttachments' | 'retainFirstMessage' | 'localThreadDraft'
>

export interface Drafts extends DraftOperations {
  /** Drops what lives in memory for the agent. The stored drafts stay. */
  forget(agentId: string): void
  close(): void
}

/** What the person has written but not sent, or sent without an answer so far. */
export function createDrafts(context: CacheContext, drafts: LocalRows<DraftRecord>): Drafts {
  // Files that are still uploading cannot be stored, so the full lists stay here.
  const attachments = new Map<string, { readonly agentId: string; readonly list: readonly Attachment[] }>()
  const listeners = new Set<() => void>()
  const threadDrafts = new Map<string, { readonly agentId: string; readonly store: LocalThreadDraftStore }>()

  const tellListeners = () => {
    for (const listener of [...listeners]) listener()
  }

  const getDraft = (id: string): DraftRecord | undefined => {
    const draft = drafts.collection.get(id)
    const inMemory = attachments.get(id)
    return draft && inMemory ? { ...draft, attachments: inMemory.list } : draft
  }

  async function saveDraft(draft: DraftRecord): Promise<void> {
    if (context.isDisposed()) return
    if (draft.attachments) {
      attachments.set(draft.id, { agentId: draft.agentId, list: draft.attachments })
      tellListeners()
    }
    await drafts.save({
      ...draft,
      ...(draft.attachments && { attachments: readyAttachments(draft.attachments) }),
      ...(draft.operation && { operation: stripAttachmentFiles(draft.operation) }),
    })
  }

  return {
    getDraft,
    saveDraft,

    subscribeDraftAttachments(listener) {
      const entry = () => listener()
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },

    async retainFirstMessage(agentId, conversationId, { status, text, key, requesterMembershipId }, requesterUserId) {
      const id = conversationKey(agentId, conversationId)
      if (!context.isDisposed()) await drafts.ready()
      const draft = getDraft(id)
      if (draft?.operation) return
      const typed = draft?.text ?? ''
      await saveDraft({
        ...draft,
        id,
        agentId,
        conversationId,
        text: status === 'refused' ? joinParagraphs([typed, text]) : typed,
        operation:
          status === 'waiting'
            ? {
                organizationId: context.organizationId,
                agentId,
                conversationId,
                text,
                key,
                requesterUserId,
                ...(requesterMembershipId && { requesterMembershipId }),
              }
            : null,
        receipt: null,
      })
    },

    localThreadDraft(agentId, conversationId) {
      if (!drafts.collection.isReady()) throw new Error('Native thread drafts are still loading.')
      const id = conversationKey(agentId, conversationId)
      const made = threadDrafts.get(id)
      if (made) return made.store
      const isCurrent = context.guard(agentId)
      const store = createLocalThreadDraftStore(drafts.collection.get(id)?.localThread, async (localThread) => {
        if (!isCurrent()) throw new Error('Agent access changed')
        const { text } = localThread
        await drafts.save({ id, agentId, conversationId, text, operation: null, receipt: null, localThread })
      })
      threadDrafts.set(id, { agentId, store })
      return store
    },

    forget(agentId) {
      for (const [id, entry] of attachments) if (entry.agentId === agentId) attachments.delete(id)
      tellListeners()
      for (const [id, entry] of threadDrafts) {
        if (entry.agentId !== agentId) continue
        void entry.store.close()
        threadDrafts.delete(id)
      }
    },

    close() {
      attachments.clear()
      listeners.clear()
      for (const { store } of threadDrafts.values()) void store.close()
      threadDrafts.clear()
    },
  }
}
