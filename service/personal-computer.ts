import type { Faults } from './faults.ts'
import { pageOf, Refusal } from './http.ts'
import { newId } from './workspace.ts'

export interface LocalMessage {
  readonly id: string
  readonly role: 'user' | 'assistant'
  readonly text: string
  readonly turn_id: string | null
  readonly relay?: { readonly sender_name: string; readonly device_name: string }
}

/** A conversation with a coding agent on a person's computer. */
export interface LocalThread {
  readonly id: string
  readonly agentId: string
  readonly provider: 'codex' | 'claude'
  readonly deviceId: string
  readonly deviceName: string
  title: string
  status: 'running' | 'waiting' | 'failed' | 'stopped' | 'done' | 'idle' | 'offline'
  section: 'current' | 'done' | 'offline'
  lastActivityAt: string
  archived: boolean
  canEnd: boolean
  activeTurn: string | null
  readonly messages: LocalMessage[]
  relayName?: string
  readonly taskResults?: readonly object[]
}

interface Command {
  readonly id: string
  readonly key: string
  readonly threadId: string
  readonly action: string
  readonly provider: string
  readonly device_id: string
  readonly arguments: Readonly<Record<string, unknown>>
  state: 'queued' | 'claimed' | 'completed' | 'failed' | 'expired' | 'uncertain'
  result?: object
  delivery?: { message: string }
  end?: { operation_id: string; status: string; can_dismiss: boolean }
}

export interface PersonalComputer {
  readonly threads: LocalThread[]
  readonly commands: readonly Command[]
  /** Changes when other computers may be seen. */
  scopeKey: string
  page(agentId: string, options: { cursor: string | undefined; isArchived: boolean }): object
  thread(agentId: string, id: string): LocalThread
  /** The same key is the same command. */
  command(thread: LocalThread, asked: Pick<Command, 'key' | 'action' | 'arguments'>): Command
  findCommand(threadId: string, id: string): Command
  renameParticipant(sourceOperationId: string, name: string): void
  dispose(): void
}

const pageSize = 20
const messagesPerRead = 10
const claimMs = 40
const workMs = 120
const turnMs = 1500

const nativeIdOf = (thread: LocalThread) => `native_${thread.id}`

const rowOf = (thread: LocalThread) => ({
  id: thread.id,
  native_thread_id: nativeIdOf(thread),
  device_id: thread.deviceId,
  device_name: thread.deviceName,
  provider: thread.provider,
  title: thread.title,
  status: thread.status,
  section: thread.section,
  last_activity_at: thread.lastActivityAt,
  archived: thread.archived,
  can_archive: thread.status !== 'offline',
})

/** Plays a person's computer: it takes commands for its coding agents, and carries them out in its own time. */
export function createPersonalComputer(faults: Faults, threads: LocalThread[]): PersonalComputer {
  const commands: Command[] = []
  const timers = new Set<NodeJS.Timeout>()
  const later = (ms: number, action: () => void) => {
    const timer = setTimeout(() => {
      timers.delete(timer)
      action()
    }, ms)
    timers.add(timer)
  }

  /** Messages of a turn are never parted. */
  function read({ messages, ...thread }: LocalThread, cursor: unknown) {
    const end = typeof cursor === 'string' ? Number(cursor) : messages.length
    let start = Math.max(0, end - messagesPerRead)
    while (start > 0 && messages[start]!.turn_id && messages[start]!.turn_id === messages[start - 1]!.turn_id) start--
    return {
      thread: { id: `native_${thread.id}`, name: thread.title, provider: thread.provider, can_rename: true },
      messages: messages.slice(start, end),
      next_cursor: start > 0 ? String(start) : null,
      active_turn: thread.activeTurn,
    }
  }

  function startTurn(thread: LocalThread, text: string): void {
    const turn = newId('turn')
    const say = (role: LocalMessage['role'], words: string) =>
      thread.messages.push({ id: newId('item'), role, text: words, turn_id: turn })
    say('user', text)
    Object.assign(thread, { activeTurn: turn, status: 'running', lastActivityAt: new Date().toISOString() })
    later(turnMs, () => {
      if (thread.activeTurn !== turn) return
      say('assistant', `Done: ${text}`)
      Object.assign(thread, { activeTurn: null, status: 'idle', lastActivityAt: new Date().toISOString() })
    })
  }

  function carryOut(thread: LocalThread, command: Command): object | null {
    const { text, name, cursor } = command.arguments
    switch (command.action.replace('claude.', '')) {
      case 'threads.read':
        return read(thread, cursor)
      case 'turns.start':
        startTurn(thread, String(text))
        return null
      case 'turns.interrupt':
        Object.assign(thread, { activeTurn: null, status: 'stopped' })
        return null
      case 'threads.rename':
        thread.title = String(name)
        return null
      case 'threads.archive':
        if (thread.activeTurn) throw new Refusal(409, 'A turn is running.', { code: 'active_turn' })
        thread.archived = true
        return null
      case 'threads.unarchive':
        thread.archived = false
        return null
      case 'threads.release':
        return { status: 'closed' }
      case 'threads.end':
        Object.assign(thread, { canEnd: false, status: 'done', section: 'done' })
        command.end = { operation_id: command.id, status: 'cleanup_pending', can_dismiss: false }
        later(workMs, () => (command.end = { operation_id: command.id, status: 'ended', can_dismiss: true }))
        return null
      default:
        throw new Refusal(422, 'This coding agent cannot do that.', { code: 'unsupported' })
    }
  }

  function finish(thread: LocalThread, command: Command): void {
    try {
      command.result = { ok: true, action: command.action, data: carryOut(thread, command) }
      command.state = 'completed'
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      command.result = { ok: false, code: error.body.code, error: error.message }
      command.state = 'failed'
    }
  }

  function work(thread: LocalThread, command: Command, asked: string): void {
    const fault = faults.takeCommand(asked)
    const isEnd = asked === 'threads.end'
    const fail = (state: Command['state']) => {
      command.state = state
      if (isEnd) command.end = { operation_id: command.id, status: 'failed', can_dismiss: true }
    }
    if (fault?.do === 'ignore') return
    if (fault?.do === 'expire') return later(claimMs, () => fail('expired'))
    later(claimMs, () => (command.state = 'claimed'))
    later(claimMs + (fault?.do === 'wait' ? (fault.ms ?? 5000) : asked === 'threads.read' ? claimMs : workMs), () => {
      if (fault?.do === 'doubt') return fail('uncertain')
      if (fault?.do !== 'refuse') return finish(thread, command)
      command.result = { ok: false, code: fault.code, error: fault.error ?? 'The coding agent refused this.' }
      fail('failed')
    })
  }

  return {
    threads,
    commands,
    scopeKey: 'scope_1',
    page(agentId, { cursor, isArchived }) {
      const own = threads.filter((thread) => thread.agentId === agentId)
      const { items, next } = pageOf(
        own
          .filter(({ archived }) => archived === isArchived)
          .toSorted((a, b) => b.lastActivityAt.localeCompare(a.lastActivityAt)),
        cursor,
        pageSize,
      )
      return {
        local_threads: items.map(rowOf),
        local_next_cursor: next,
        local_scope_key: this.scopeKey,
        local_status_pending: false,
        local_activities: {},
        local_archived_count: own.filter(({ archived }) => archived).length,
      }
    },
    thread(agentId, id) {
      const thread = threads.find((one) => one.agentId === agentId && one.id === id)
      if (!thread) throw new Refusal(404, 'The thread does not exist.')
      return thread
    },
    command(thread, { key, action, arguments: given }) {
      const earlier = commands.find((command) => command.threadId === thread.id && command.key === key)
      if (earlier) return earlier
      const command: Command = {
        id: newId('device_control_operation'),
        key,
        threadId: thread.id,
        action: thread.provider === 'claude' ? `claude.${action}` : action,
        provider: thread.provider,
        device_id: thread.deviceId,
        arguments: given,
        state: 'queued',
      }
      commands.push(command)
      if (thread.status === 'offline') command.delivery = { message: `${thread.deviceName} is offline.` }
      else work(thread, command, action)
      return command
    },
    findCommand(threadId, id) {
      const command = commands.find((one) => one.threadId === threadId && one.id === id)
      if (!command) throw new Refusal(404, 'The command does not exist.')
      return command
    },
    renameParticipant(source, name) {
      const thread = threads.find(({ id }) => source === `device_control_operation_${id}`)
      if (thread) thread.relayName = name
    },
    dispose() {
      for (const timer of timers) clearTimeout(timer)
    },
  }
}
