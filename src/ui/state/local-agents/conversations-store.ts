import { errorText } from '#shared/api-error.ts'
import type { LocalHostInput } from '#shared/local-agents/methods.ts'
import { type LocalConversationRecord, readLocalConversation } from '#shared/local-agents/records.ts'
import { listOf } from '#shared/readers.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { ask, type LocalAgentClient } from './client.ts'

type Conversations = readonly LocalConversationRecord[]

export interface LocalConversationsState {
  /** The newest first. */
  readonly list: Conversations
  readonly selectedId: string | null
  /** The list has been read at least once. */
  readonly isRead: boolean
  readonly error: string | null
  readonly isCreating: boolean
}

export type NewLocalConversation = Omit<LocalHostInput<'createThread'>, 'agentId'>

/** The conversations with one agent of this computer, and which of them is open. */
export interface LocalConversationsStore extends ReadableStore<LocalConversationsState> {
  readonly agentId: string
  /** Reads the list again, for a poll. */
  refresh(signal: AbortSignal): Promise<void>
  /** True when the conversation is open now: the person may have chosen another one meanwhile. */
  select(id: string): Promise<boolean>
  create(input: NewLocalConversation): Promise<boolean>
  /** Opens one that was made elsewhere. */
  add(conversation: LocalConversationRecord): void
  /** The model of the open conversation with Codex was changed. */
  changeModel(model: string): void
  clearError(): void
}

const readConversations = listOf(readLocalConversation)

/** What is on the screen stays there; only names and the models of Codex may change. */
export function mergeConversations(held: Conversations, answer: Conversations, takesModels: boolean): Conversations {
  const known = new Set(held.map(({ id }) => id))
  const answered = new Map(answer.map((conversation) => [conversation.id, conversation]))
  const added = answer.filter(({ id }) => !known.has(id))
  let isSame = added.length === 0
  const kept = held.map((conversation) => {
    const next = answered.get(conversation.id)
    if (!next) return conversation
    const isNewModel =
      takesModels && conversation.runtime.kind === 'codex' && next.runtime.model !== conversation.runtime.model
    if (next.name === conversation.name && !isNewModel) return conversation
    isSame = false
    return { ...conversation, name: next.name, ...(isNewModel && { runtime: next.runtime }) }
  })
  return isSame ? held : [...added, ...kept]
}

const newestFirst = (list: Conversations, conversation: LocalConversationRecord): Conversations => [
  conversation,
  ...list.filter(({ id }) => id !== conversation.id),
]

/** What each conversation is called in tabs and lists. Those without a name of their own are numbered from the oldest. */
export const conversationLabels = (list: Conversations, agentName: string): ReadonlyMap<string, string> =>
  new Map(
    list.map(({ id, name, runtime }, place) => [
      id,
      runtime.kind !== 'codex' && name === agentName ? `Conversation ${list.length - place}` : name,
    ]),
  )

/** What was read last of each agent. Its screen stands at once with that, so that nothing is lost that is typed there. */
const readLast = new WeakMap<LocalAgentClient, Map<string, Conversations>>()

export function createLocalConversations(client: LocalAgentClient, agentId: string): LocalConversationsStore {
  const known = readLast.get(client) ?? new Map<string, Conversations>()
  readLast.set(client, known)
  const first = known.get(agentId)
  const state = createSnapshotStore<LocalConversationsState>({
    list: first ?? [],
    selectedId: first?.[0]?.id ?? null,
    isRead: first !== undefined,
    error: null,
    isCreating: false,
  })
  const get = state.getSnapshot
  const set = (change: Partial<LocalConversationsState>) => {
    state.set({ ...get(), ...change })
    if (get().isRead) known.set(agentId, get().list)
  }
  /** Of the last choice: an answer to an earlier one comes too late. */
  let choice = 0
  let modelChange = 0

  const read = () => ask(client, 'threads', { agentId }, readConversations)
  const open = (conversation: LocalConversationRecord) =>
    set({ list: newestFirst(get().list, conversation), selectedId: conversation.id })

  return {
    agentId,
    getSnapshot: get,
    subscribe: state.subscribe,
    async refresh(signal) {
      const asked = modelChange
      try {
        const answer = await read()
        if (signal.aborted) return
        const { list, selectedId, isRead, error } = get()
        const merged = mergeConversations(list, answer, asked === modelChange)
        const first = selectedId ?? answer[0]?.id ?? null
        if (isRead && merged === list && first === selectedId) return
        set({ list: merged, selectedId: first, isRead: true, error: isRead ? error : null })
      } catch (error) {
        if (!signal.aborted && !get().isRead) set({ error: errorText(error, 'The conversations could not be read.') })
      }
    },
    async select(id) {
      const ours = ++choice
      const asked = modelChange
      try {
        const answer = await read()
        if (ours !== choice) return false
        set({ ...(asked === modelChange && { list: answer }), selectedId: id, error: null })
        return true
      } catch (error) {
        if (ours === choice) set({ error: errorText(error, 'This conversation could not be opened.') })
        return false
      }
    },
    async create(input) {
      const ours = ++choice
      set({ isCreating: true, error: null })
      try {
        const conversation = await ask(client, 'createThread', { agentId, ...input }, readLocalConversation)
        if (ours !== choice) return false
        open(conversation)
        return true
      } catch (error) {
        if (ours === choice) set({ error: errorText(error, 'The conversation could not be created.') })
        return false
      } finally {
        set({ isCreating: false })
      }
    },
    add(conversation) {
      choice++
      open(conversation)
    },
    changeModel(model) {
      modelChange++
      const { list, selectedId } = get()
      set({
        list: list.map((each) => (each.id === selectedId ? { ...each, runtime: { ...each.runtime, model } } : each)),
      })
    },
    clearError: () => set({ error: null }),
  }
}

/** Reads the conversations of an agent that nobody has open, so that its screen begins with the newest. */
export const readConversationsAhead = (client: LocalAgentClient, agentId: string): Promise<void> =>
  createLocalConversations(client, agentId).refresh(new AbortController().signal)
