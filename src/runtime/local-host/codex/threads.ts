import type { JsonObject } from '#shared/checks.ts'
import type { LocalCommand, LocalImportedMessage, NativeConversation } from '#shared/local-agents/records.ts'
import { filledText, object, text } from '#shared/readers.ts'
import type { StoredConversation } from '../storage/conversations.ts'
import type { CodexConnection } from './connection.ts'
import { CodexRefusal } from './peer.ts'

/** Another program has the conversation open, or it is gone. */
export const isSessionLost = (error: unknown): boolean =>
  error instanceof CodexRefusal && /already has an active writer|no rollout found/.test(error.message)

interface Settings {
  readonly rights: { readonly sandbox: 'read-only' | 'workspace-write'; readonly approvalPolicy: 'never' }
  /** The person's own, which ours would replace. */
  readonly instructions: string | undefined
}

/**
 * What a conversation may do in a folder. Nobody is asked while it works, so everything else is declined. Sent each
 * time, since without it the person's "full access" holds, or a conversation comes back read-only.
 */
async function settingsFor(codex: CodexConnection, folder: string): Promise<Settings> {
  const config = object((await codex.call('config/read', { cwd: folder })).config) ?? {}
  const isReadOnly = config.sandbox_mode === 'read-only' || config.default_permissions === ':read-only'
  return {
    rights: { sandbox: isReadOnly ? 'read-only' : 'workspace-write', approvalPolicy: 'never' },
    instructions: filledText(config.developer_instructions),
  }
}

const sandboxPolicies = {
  'read-only': { type: 'readOnly', networkAccess: false },
  'workspace-write': {
    ...{ type: 'workspaceWrite', writableRoots: [], networkAccess: false },
    ...{ excludeTmpdirEnvVar: false, excludeSlashTmp: false },
  },
} as const

export interface OpenThread {
  readonly threadId: string
  /** For the next turn: a server on which it was open already keeps the rights that it had there. */
  readonly turnRights: object
}

export interface ThreadOptions {
  readonly instructions: string
  /** What was said before Codex knew the conversation. */
  readonly earlier: () => readonly LocalImportedMessage[]
}

const toItem = ({ role, text: said }: LocalImportedMessage) =>
  role === 'assistant'
    ? { type: 'message', role, content: [{ type: 'output_text', text: said }] }
    : { type: 'message', role: 'user', content: [{ type: 'input_text', text: said }] }

/** Goes on with the conversation, or begins it. */
export async function openThread(
  codex: CodexConnection,
  { nativeId, folder, runtime }: Pick<StoredConversation, 'nativeId' | 'folder' | 'runtime'>,
  { instructions, earlier }: ThreadOptions,
): Promise<OpenThread> {
  const { rights, instructions: own } = await settingsFor(codex, folder)
  const params = {
    ...rights,
    cwd: folder,
    ...(runtime.model && { model: runtime.model }),
    ...(instructions && { developerInstructions: [own, instructions].filter(Boolean).join('\n\n') }),
  }
  const opened = nativeId
    ? await codex.call('thread/resume', { ...params, threadId: nativeId, excludeTurns: true })
    : await codex.call('thread/start', params)
  const threadId = filledText(object(opened.thread)?.id)
  if (!threadId) throw new Error('Codex has not named the conversation')
  const items = nativeId ? [] : earlier().map(toItem)
  if (items.length > 0) await codex.call('thread/inject_items', { threadId, items })
  const isConfined = ['workspaceWrite', 'readOnly'].includes(text(object(opened.sandbox)?.type) ?? '')
  return { threadId, turnRights: isConfined ? {} : { sandboxPolicy: sandboxPolicies[rights.sandbox] } }
}

const listOf = (value: unknown): readonly JsonObject[] =>
  Array.isArray(value) ? value.map((item) => object(item)).filter((item) => item !== undefined) : []

const mostPages = 200

/** Asks page by page, until the answers end or nobody wants more. */
export async function* readPages(
  codex: CodexConnection,
  method: string,
  params: object,
): AsyncGenerator<readonly JsonObject[]> {
  let cursor: string | undefined
  for (let page = 0; page < mostPages; page++) {
    const { data, nextCursor } = await codex.call(method, { ...params, ...(cursor && { cursor }) })
    yield listOf(data)
    cursor = filledText(nextCursor)
    if (!cursor) return
  }
}

export const itemsOf = (turn: JsonObject): readonly JsonObject[] => listOf(turn.items)

export function messageOf(item: JsonObject): LocalImportedMessage | null {
  if (item.type === 'agentMessage') return { role: 'assistant', text: text(item.text) ?? '' }
  if (item.type !== 'userMessage') return null
  const parts = listOf(item.content).map((part) => text(part.text) ?? '')
  return { role: 'user', text: parts.filter(Boolean).join('\n\n') }
}

/** What was said in a conversation of Codex, the oldest first. With less room, only its end. Takes no lock. */
export async function readThreadMessages(
  codex: CodexConnection,
  threadId: string,
  room: number,
): Promise<LocalImportedMessage[]> {
  const newestFirst: LocalImportedMessage[] = []
  let length = 0
  for await (const turns of readPages(codex, 'thread/turns/list', { threadId, itemsView: 'full', limit: 50 })) {
    for (const turn of turns) {
      for (const item of itemsOf(turn).toReversed()) {
        const message = messageOf(item)
        if (!message?.text) continue
        length += message.text.length
        if (length > room) return newestFirst.toReversed()
        newestFirst.push(message)
      }
    }
  }
  return newestFirst.toReversed()
}

/** A part of a conversation for the person's other screens, the newest without a cursor. Turns are never parted. */
export async function readThreadPage(codex: CodexConnection, threadId: string, cursor?: unknown, limit?: unknown) {
  const thread = object((await codex.call('thread/read', { threadId })).thread)
  const params = { threadId, itemsView: 'full', limit: Number.isSafeInteger(limit) ? limit : 10 }
  const from = filledText(cursor)
  const { data, nextCursor } = await codex.call('thread/turns/list', { ...params, ...(from && { cursor: from }) })
  const turns = listOf(data).toReversed()
  const name = filledText(thread?.name) ?? filledText(thread?.preview)
  return {
    thread: { id: threadId, provider: 'codex', can_rename: true, ...(name && { name }) },
    messages: turns.flatMap((turn) =>
      itemsOf(turn).flatMap((item) => {
        const message = messageOf(item)
        return message?.text ? [{ ...message, id: item.id, turn_id: turn.id }] : []
      }),
    ),
    next_cursor: filledText(nextCursor) ?? null,
    active_turn: filledText(turns.find(({ status }) => status === 'inProgress')?.id) ?? null,
  }
}

const mostThreads = 300

/** The conversations that Codex keeps, the newest first. */
export async function findCodexThreads(codex: CodexConnection): Promise<NativeConversation[]> {
  const found: NativeConversation[] = []
  // Without a list of providers only those of the configured one would come.
  const params = { modelProviders: [], limit: 100, sortKey: 'updated_at' }
  for await (const threads of readPages(codex, 'thread/list', params)) {
    for (const thread of threads) {
      const [id, folder] = [filledText(thread.id), filledText(thread.cwd)]
      const name = filledText(thread.name) ?? filledText(thread.preview)
      if (id && folder && name) found.push({ id, name, folder })
    }
    if (found.length >= mostThreads) break
  }
  return found
}

/** The skills that can be called in a folder, those of the project before Codex' own. */
export async function findCodexCommands(codex: CodexConnection, folder: string): Promise<LocalCommand[]> {
  const { data } = await codex.call('skills/list', { cwds: [folder], forceReload: true })
  const skills = listOf(data).flatMap((entry) => listOf(entry.skills))
  return skills.flatMap((skill) => {
    const name = filledText(skill.name)
    if (!name || skill.enabled === false) return []
    const shown = object(skill.interface)
    const title = filledText(shown?.displayName)
    const description =
      filledText(shown?.shortDescription) ?? filledText(skill.shortDescription) ?? text(skill.description)
    return [{ name, source: 'skill', ...(title && { display_name: title }), ...(description && { description }) }]
  })
}
