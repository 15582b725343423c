import { isObject, type JsonObject } from '#shared/checks.ts'
import type { NativeCodexHistory, NativeCodexItem, NativeCodexTurn } from '#shared/local-agents/records.ts'
import { filledText, text } from '#shared/readers.ts'
import { type CodexConnection, joinCodexAt } from './connection.ts'
import { itemsOf, messageOf, openThread } from './threads.ts'
import { toolNameOf, toolStatusOf } from './turn-events.ts'

const turnsPerPage = 20

function toItem(item: JsonObject): NativeCodexItem | null {
  const id = text(item.id) ?? ''
  const message = messageOf(item)
  if (message) return { id, kind: message.role, text: message.text }
  const label = toolNameOf(item)
  return label ? { id, kind: 'tool', label, status: toolStatusOf(item, 'completed') } : null
}

export interface NativePage extends NativeCodexHistory {
  /** Which turn a message of ours has made, by the message. */
  readonly ownTurns: ReadonlyMap<string, string>
}

/** One page of what Codex itself remembers. The place of a page stays the same while new turns come. */
async function readNativePage(codex: CodexConnection, threadId: string, before?: string): Promise<NativePage> {
  const params = { threadId, itemsView: 'full', limit: turnsPerPage, ...(before && { cursor: before }) }
  const { data, nextCursor } = await codex.call('thread/turns/list', params)
  const newestFirst = Array.isArray(data) ? data.filter(isObject) : []
  const ownTurns = new Map<string, string>()
  for (const turn of newestFirst) {
    for (const { clientId } of itemsOf(turn))
      if (filledText(clientId)) ownTurns.set(clientId as string, String(turn.id))
  }
  return {
    turns: newestFirst.toReversed().map((turn) => ({
      id: String(turn.id),
      status: text(turn.status) ?? '',
      items: itemsOf(turn).flatMap((item) => toItem(item) ?? []),
    })),
    next: filledText(nextCursor) ?? null,
    active: newestFirst[0]?.status === 'inProgress' && before === undefined,
    ownTurns,
  }
}

/** Somebody looks every other second. */
const idleLimitMs = 10_000

interface Listener {
  readonly connection: CodexConnection
  /** What Codex is saying right now, by its turn. It keeps only whole messages. */
  readonly saying: Map<string, { readonly id: string; readonly text: string }>
}

async function listen(socket: string, threadId: string, folder: string): Promise<Listener> {
  const connection = await joinCodexAt(socket)
  try {
    const conversation = { nativeId: threadId, folder, runtime: { kind: 'codex' } } as const
    await openThread(connection, conversation, { instructions: '', earlier: () => [] })
  } catch (error) {
    await connection.close()
    throw error
  }
  const saying: Listener['saying'] = new Map()
  connection.follow(threadId, {
    notice({ method, params }) {
      const turnId = text(params.turnId) ?? ''
      if (method === 'item/completed') saying.delete(turnId)
      if (method !== 'item/agentMessage/delta') return
      const id = text(params.itemId) ?? ''
      const before = saying.get(turnId)
      saying.set(turnId, { id, text: (before?.id === id ? before.text : '') + (text(params.delta) ?? '') })
    },
  })
  return { connection, saying }
}

function withSpoken(turn: NativeCodexTurn, { saying }: Listener): NativeCodexTurn {
  const spoken = saying.get(turn.id)
  if (!spoken || turn.status !== 'inProgress' || turn.items.some(({ id }) => id === spoken.id)) return turn
  return { ...turn, items: [...turn.items, { ...spoken, kind: 'assistant' }] }
}

/** Reads conversations that others write in, and listens in between. */
export function createNativeHistoryReader() {
  const listeners = new Map<string, { readonly ready: Promise<Listener>; idle?: NodeJS.Timeout }>()

  async function forget(key: string): Promise<void> {
    const listener = listeners.get(key)
    listeners.delete(key)
    clearTimeout(listener?.idle)
    await listener?.ready.then(({ connection }) => connection.close()).catch(() => undefined)
  }

  return {
    async read(place: { socket: string; threadId: string; folder: string }, before?: string): Promise<NativePage> {
      const { socket, threadId, folder } = place
      const key = JSON.stringify([socket, threadId])
      const listener = listeners.get(key) ?? { ready: listen(socket, threadId, folder) }
      listeners.set(key, listener)
      clearTimeout(listener.idle)
      listener.idle = setTimeout(() => void forget(key), idleLimitMs)
      try {
        const current = await listener.ready
        const page = await readNativePage(current.connection, threadId, before)
        return { ...page, turns: page.turns.map((turn) => withSpoken(turn, current)) }
      } catch (error) {
        await forget(key)
        throw error
      }
    },
    close: () => Promise.all([...listeners.keys()].map(forget)),
  }
}
