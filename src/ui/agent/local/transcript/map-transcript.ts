import { findLocalAgentMentions } from '#shared/local-agents/mentions.ts'
import type {
  LocalAsset,
  LocalHistory,
  LocalImportedMessage,
  NativeCodexHistory,
  NativeCodexTurn,
} from '#shared/local-agents/records.ts'
import { toolStatuses } from '#shared/local-agents/records.ts'
import { isOneOf } from '#shared/checks.ts'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import { findNativeTurns } from './native-turns.ts'
import { localToolLabel, turnNotice } from './texts.ts'
import { toolMessage, toolMessages } from './tool-messages.ts'
import { createTurnRows, isActiveTurn, type LocalTurnRow } from './turn-rows.ts'

export interface Peer {
  readonly id: string
  readonly name: string
}

export interface LocalTranscript {
  readonly messages: readonly PresentedMessage[]
  readonly rows: readonly LocalTurnRow[]
}

const assets = new WeakMap<PresentedMessage, readonly LocalAsset[]>()
const notices = new WeakMap<PresentedMessage, string>()

/* Found by the message itself, so that these functions stay the same and no row is drawn anew for them. */
export const assetsOf = (message: PresentedMessage): readonly LocalAsset[] | undefined => assets.get(message)
export const noticeOf = (message: PresentedMessage): string | undefined => notices.get(message)

function withFiles(message: PresentedMessage, files: readonly LocalAsset[] | undefined): PresentedMessage {
  if (!files?.length) return message
  const named = { ...message, files: files.map(({ name }) => ({ filename: name })) }
  assets.set(named, files)
  return named
}

const nameOf = (id: string, peers: readonly Peer[]) => peers.find((peer) => peer.id === id)?.name

/** Agents are named to each other by their ids; people read names. */
function withNames(text: string, peers: readonly Peer[]): string {
  let named = ''
  let from = 0
  for (const { agentId, start, end } of findLocalAgentMentions(text)) {
    named += `${text.slice(from, start)}@${nameOf(agentId, peers) ?? 'a Local agent'}`
    from = end
  }
  return named + text.slice(from)
}

type SentMessage = Pick<LocalTurnRow, 'id' | 'text' | 'senderAgentId' | 'attachments'>

export function userMessage(message: SentMessage, peers: readonly Peer[]): PresentedMessage {
  const { id, text, senderAgentId, attachments } = message
  const sender = senderAgentId !== undefined && {
    sender: { id: senderAgentId, name: `From ${nameOf(senderAgentId, peers) ?? 'a Local agent'}` },
  }
  return withFiles({ id: `local-user:${id}`, role: 'user', text: withNames(text, peers), ...sender }, attachments)
}

function replyMessages(row: LocalTurnRow, isOutdated: boolean): readonly PresentedMessage[] {
  const notice = turnNotice(row.status, row.failure, isOutdated)
  const isInterrupted = row.status === 'interrupted'
  if (!row.reply && row.artifacts.length === 0 && notice === undefined && !isInterrupted) return []
  const reply = withFiles(
    {
      id: `local-reply:${row.id}`,
      role: 'assistant',
      text: row.reply,
      streaming: isActiveTurn(row),
      interrupted: isInterrupted,
    },
    row.artifacts,
  )
  if (notice !== undefined) notices.set(reply, notice)
  return [reply]
}

const roleOf = (kind: string): PresentedMessage['role'] => (kind === 'user' ? 'user' : 'assistant')

/** A turn as the runtime's own history tells it. */
function nativeMessages(turn: NativeCodexTurn, skipsFirstUser: boolean): PresentedMessage[] {
  const messages: PresentedMessage[] = []
  const occurrences = new Map<string, number>()
  const tools = new Set<string>()
  let skips = skipsFirstUser
  for (const { id, kind, text, label = '', status } of turn.items) {
    const occurrence = (occurrences.get(id) ?? 0) + 1
    occurrences.set(id, occurrence)
    if (kind === 'tool') {
      const toolId = `codex-tool:${turn.id}:${id}`
      if (!tools.has(toolId))
        messages.push(toolMessage(toolId, localToolLabel(label), isOneOf(toolStatuses, status) ? status : 'unknown'))
      tools.add(toolId)
    } else if (kind === 'user' && skips) {
      skips = false
    } else if (text) {
      messages.push({ id: `codex:${turn.id}:${id}:${occurrence}`, role: roleOf(kind), text })
    }
  }
  const last = messages.findLastIndex(({ id, role }) => role === 'assistant' && id.startsWith('codex:'))
  if (turn.status === 'interrupted' && last >= 0) messages[last] = { ...messages[last]!, interrupted: true }
  return messages
}

const withoutSpaces = (text: string) => text.replace(/\s+/g, '')

/** Both histories tell the same, so that one of them is enough. Ours joins the messages of a turn with blank lines. */
function isMirrored(row: LocalTurnRow, turn: NativeCodexTurn): boolean {
  if (isActiveTurn(row) || row.failure !== undefined || turn.status !== row.status) return false
  if (row.status !== 'completed' && row.status !== 'interrupted') return false
  const said = withoutSpaces(turn.items.map(({ kind, text }) => (kind === 'assistant' ? (text ?? '') : '')).join(''))
  return said !== '' && said === withoutSpaces(row.reply)
}

function turnMessages(
  row: LocalTurnRow,
  peers: readonly Peer[],
  turn: NativeCodexTurn | undefined,
  isOutdated: boolean,
): readonly PresentedMessage[] {
  const user = userMessage(row, peers)
  if (!turn || !isMirrored(row, turn)) return [user, ...toolMessages(row), ...replyMessages(row, isOutdated)]
  const told = nativeMessages(turn, true)
  const last = told.findLastIndex(({ id, role }) => role === 'assistant' && id.startsWith('codex:'))
  // Under the name that it had while it came: as another message, it would lose the person's selection.
  if (last >= 0) told[last] = withFiles({ ...told[last]!, id: `local-reply:${row.id}` }, row.artifacts)
  return [user, ...told]
}

const importedMessages = (imported: readonly LocalImportedMessage[]): readonly PresentedMessage[] =>
  imported.map(({ role, text }, place) => ({ id: `imported:${place}`, role: roleOf(role), text }))

export type MapLocalTranscript = (
  history: LocalHistory,
  peers: readonly Peer[],
  native?: NativeCodexHistory | null,
  /** The agent's settings hold another connection than this conversation. */
  isOutdated?: boolean,
) => LocalTranscript

/** Remembers what it last made of each turn, and gives the same messages again while nothing about them has changed. */
export function createLocalTranscriptMap(): MapLocalTranscript {
  const buildRows = createTurnRows()
  let ofTurns = new WeakMap<
    LocalTurnRow,
    readonly [NativeCodexTurn | undefined, boolean, readonly PresentedMessage[]]
  >()
  const ofNative = new WeakMap<NativeCodexTurn, readonly PresentedMessage[]>()
  const ofImported = new WeakMap<readonly LocalImportedMessage[], readonly PresentedMessage[]>()
  let knownPeers: readonly Peer[] = []

  function remember<Key extends object>(
    memory: WeakMap<Key, readonly PresentedMessage[]>,
    key: Key,
    make: () => readonly PresentedMessage[],
  ): readonly PresentedMessage[] {
    const known = memory.get(key) ?? make()
    memory.set(key, known)
    return known
  }

  function messagesOf(
    row: LocalTurnRow,
    peers: readonly Peer[],
    turn: NativeCodexTurn | undefined,
    isOutdated: boolean,
  ) {
    const known = ofTurns.get(row)
    if (known && known[0] === turn && known[1] === isOutdated) return known[2]
    const messages = turnMessages(row, peers, turn, isOutdated)
    ofTurns.set(row, [turn, isOutdated, messages])
    return messages
  }

  return (history, peers, native, isOutdated = false) => {
    if (peers !== knownPeers) {
      knownPeers = peers
      ofTurns = new WeakMap()
    }
    const rows = buildRows(history)
    const turns = native?.turns ?? []
    const places = findNativeTurns(rows, turns)
    const own = new Set(places.values())
    const { imported } = history
    const messages: PresentedMessage[] = imported
      ? [...remember(ofImported, imported, () => importedMessages(imported))]
      : []
    let passed = 0
    /** What was said elsewhere in the same conversation. */
    const tellNativeUpTo = (place: number) => {
      for (; passed < place; passed++) {
        const turn = turns[passed]!
        if (!own.has(passed)) messages.push(...remember(ofNative, turn, () => nativeMessages(turn, false)))
      }
    }
    for (const row of rows) {
      const place = places.get(row)
      if (place !== undefined) tellNativeUpTo(place)
      // Once is enough: the person looks at the end for what to do next.
      const isAdvised = isOutdated && row === rows.at(-1)
      messages.push(...messagesOf(row, peers, place === undefined ? undefined : turns[place], isAdvised))
    }
    tellNativeUpTo(turns.length)
    return { messages, rows }
  }
}
