import {
  type LocalAsset,
  type LocalConversationRecord,
  type LocalOperation,
  readSubmittedTurn,
} from '#shared/local-agents/records.ts'
import { isBlank } from '#shared/checks.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { ask, type LocalAgentClient, tell } from './client.ts'

export const longestDraft = 16_000
export const mostAttachments = 8

export interface ComposerContent {
  readonly draft: string
  readonly attachments: readonly LocalAsset[]
}

/** A message that the host has not taken yet. The turn that comes of it has the same id. */
export interface MessageOnItsWay {
  readonly id: string
  readonly text: string
  readonly attachments: readonly LocalAsset[]
}

export interface LocalComposerState {
  readonly content: ComposerContent
  readonly attaching: boolean
  readonly sending: MessageOnItsWay | null
}

export interface FileChoice {
  readonly files: readonly LocalAsset[]
  readonly error?: string | undefined
}

/**
 * What the person writes in one conversation. The host keeps every word, and a message is taken once, however often it
 * is sent.
 */
export interface LocalComposerStore extends ReadableStore<LocalComposerState> {
  readonly agentId: string
  /** Settles when the host holds it. */
  write(change: Partial<ComposerContent>): Promise<void>
  /** Gives the chooser's complaint, if it has one. */
  attach(choose: (room: number) => Promise<FileChoice>): Promise<string | undefined>
  /** Null when there was nothing to send. `onTaken` learns of the turn before the message is no longer on its way. */
  send(onTaken?: (operation: LocalOperation) => void): Promise<LocalOperation | null>
  /** Learns of turns that the host took although its answer was lost. True when one of them was sent from here. */
  reconcile(operations: readonly LocalOperation[]): boolean
}

/** A message on its way. The same words and files keep their id until the host has them. */
interface PendingSend {
  readonly id: string
  content: ComposerContent
  operation: LocalOperation | null
  /** After a failure, when the message stands in the field again: what had been written without it. */
  since?: ComposerContent
}

const nothing: ComposerContent = { draft: '', attachments: [] }
const idsOf = ({ attachments }: ComposerContent) => attachments.map(({ id }) => id)
const keyOf = (content: ComposerContent) => JSON.stringify([content.draft, idsOf(content)])
const isEmpty = ({ draft, attachments }: ComposerContent) => isBlank(draft) && attachments.length === 0

/** What was written while a message was on its way stands behind it again when it comes back. */
const joined = (sent: ComposerContent, since: ComposerContent): ComposerContent => ({
  draft: [sent.draft, since.draft].filter((text) => text !== '').join('\n\n'),
  attachments: [...sent.attachments, ...since.attachments],
})

/** The field without a message that was taken after all. Null when the person has changed that message. */
function withoutSent(now: ComposerContent, { content, since = nothing }: PendingSend): ComposerContent | null {
  if (keyOf(now) === keyOf(joined(content, since))) return since
  const beginning = `${content.draft}\n\n`
  if (since.draft === '' || !now.draft.startsWith(beginning)) return null
  const taken = new Set(idsOf(content))
  return {
    draft: now.draft.slice(beginning.length),
    attachments: now.attachments.filter(({ id }) => !taken.has(id)),
  }
}

export function createLocalComposerStore(
  client: LocalAgentClient,
  conversation: LocalConversationRecord,
): LocalComposerStore {
  const { id: threadId } = conversation
  const first: ComposerContent = { draft: conversation.draft, attachments: conversation.draftAttachments ?? [] }
  const state = createSnapshotStore<LocalComposerState>({ content: first, attaching: false, sending: null })
  const pending = new Map<string, PendingSend>()
  /** The newest content that the host may keep. */
  let wanted = first
  let saved = first
  let saving: Promise<void> | null = null
  let current: PendingSend | null = null

  const set = (change: Partial<LocalComposerState>) => state.set({ ...state.getSnapshot(), ...change })
  const content = () => state.getSnapshot().content

  /** The host's draft is the message itself until it has taken it. */
  const toSave = () => current?.content ?? wanted

  async function saveAll(): Promise<void> {
    while (toSave() !== saved) {
      const next = toSave()
      await tell(client, 'saveDraft', { threadId, draft: next.draft, attachments: idsOf(next) })
      saved = next
    }
  }

  async function flush(): Promise<void> {
    while (toSave() !== saved) {
      saving ??= saveAll().finally(() => (saving = null))
      await saving
    }
  }

  function show(next: ComposerContent): void {
    if (next.draft.length <= longestDraft) wanted = next
    else if (next.attachments !== wanted.attachments) wanted = { ...wanted, attachments: next.attachments }
    set({ content: next })
  }

  async function write(change: Partial<ComposerContent>): Promise<void> {
    show({ ...content(), ...change })
    if (!current) await flush()
  }

  /** The host's own draft is that of the answer, so nothing is saved for it. */
  function hostHolds(remaining: ComposerContent): void {
    const hasWrittenSince = wanted !== saved || !isEmpty(content())
    saved = remaining
    if (hasWrittenSince) wanted = { ...wanted }
    else {
      wanted = remaining
      set({ content: remaining })
    }
  }

  return {
    agentId: conversation.agentId,
    getSnapshot: state.getSnapshot,
    subscribe: state.subscribe,
    write,
    async attach(choose) {
      const { attaching, sending } = state.getSnapshot()
      const room = mostAttachments - content().attachments.length
      if (attaching || sending || room < 1) return undefined
      set({ attaching: true })
      try {
        const { files, error } = await choose(room)
        if (files.length > 0) {
          show({ ...content(), attachments: [...content().attachments, ...files] })
          await flush()
        }
        return error
      } finally {
        set({ attaching: false })
      }
    },
    async send(onTaken) {
      const { attaching, sending, content: message } = state.getSnapshot()
      if (attaching || sending || isEmpty(message)) return null
      const key = keyOf(message)
      const sent = pending.get(key) ?? { id: crypto.randomUUID(), content: message, operation: null }
      sent.content = message
      pending.set(key, sent)
      current = sent
      wanted = message
      // The field is free at once, so that nothing is lost that is written meanwhile.
      set({ sending: { id: sent.id, text: message.draft, attachments: message.attachments }, content: nothing })
      try {
        await flush()
        const { remainingDraft, ...turn } = await ask(
          client,
          'submit',
          { threadId, operationId: sent.id, text: message.draft, attachments: idsOf(message) },
          readSubmittedTurn,
        )
        pending.delete(key)
        hostHolds({
          draft: remainingDraft?.draft ?? '',
          attachments: remainingDraft?.draftAttachments ?? [],
        })
        onTaken?.(turn)
        return turn
      } catch (error) {
        if (sent.operation) {
          pending.delete(key)
          hostHolds(nothing)
          return sent.operation
        }
        sent.since = content()
        show(joined(message, sent.since))
        throw error
      } finally {
        current = null
        set({ sending: null })
        // What was written during the send. A failure shows with the next letter.
        flush().catch(() => undefined)
      }
    },
    reconcile(operations) {
      let hasSettled = false
      for (const [key, sent] of pending) {
        const operation = operations.find(({ id }) => id === sent.id)
        if (!operation) continue
        sent.operation = operation
        if (sent === current) continue
        pending.delete(key)
        hasSettled = true
        // It must not stand there to be sent again.
        const rest = withoutSent(content(), sent)
        if (rest) write(rest).catch(() => undefined)
      }
      return hasSettled
    },
  }
}

const stores = new WeakMap<LocalAgentClient, Map<string, LocalComposerStore>>()

/** The same store for a conversation each time that it is opened. */
export function localComposerFor(client: LocalAgentClient, conversation: LocalConversationRecord): LocalComposerStore {
  const ofClient = stores.get(client) ?? new Map<string, LocalComposerStore>()
  stores.set(client, ofClient)
  const store = ofClient.get(conversation.id) ?? createLocalComposerStore(client, conversation)
  ofClient.set(conversation.id, store)
  return store
}

/** After an agent is gone, nobody opens its conversations again. */
export function forgetComposers(client: LocalAgentClient, agentId: string): void {
  const ofClient = stores.get(client)
  for (const [id, store] of ofClient ?? []) if (store.agentId === agentId) ofClient!.delete(id)
}
