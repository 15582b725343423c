import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { readAgentEvent } from '#ui/state/conversation/events.ts'
import type { ConversationClient, ConversationRecord } from '#ui/state/conversation/types.ts'
import { createConversationClient } from '#ui/state/conversation/client.ts'
import { createManyLines } from '../../service/demo/bulk.ts'
import { writeConversation } from '../../service/demo/build.ts'
import { type Group, median } from './figures.ts'

const pageSize = 80
const turns = 40
const deltasOfTurn = 50
const text = 'and more '
const kinds = ['delta', 'message', 'run'] as const

type Kind = (typeof kinds)[number]
type Times = Record<Kind, number>

setFlagsFromString('--expose-gc')
const collectGarbage = runInNewContext('gc') as () => void

/** The conversation as the page has it after the person scrolled up through all of it. */
function loadConversation(count: number): ConversationClient {
  const { messages } = writeConversation('agent_bench', 'main', 'Bench', createManyLines(count), {
    endedMinutesAgo: 1,
    pictures: new Map(),
  })
  const page = (end: number): ConversationRecord => ({
    conversation_id: 'main',
    messages: messages.slice(Math.max(0, end - pageSize), end) as ConversationRecord['messages'],
    older_cursor: end > pageSize ? String(end - pageSize) : null,
    can_send: true,
    has_active_run: false,
  })
  const client = createConversationClient(page(count))
  client.connection('connected')
  client.snapshot(page(count))
  for (let end = count - pageSize; end > 0; end -= pageSize)
    if (!client.prependHistory(page(end), String(end))) throw new Error(`The page before ${end} was refused`)
  const loaded = client.getSnapshot().conversation.messages.length
  if (loaded !== count) throw new Error(`${loaded} of ${count} messages are loaded`)
  return client
}

/** Plays one turn of the conversation. Returns the mean time of each kind of event in milliseconds. */
function playTurn(client: ConversationClient, turn: number): Times {
  const run_id = `run_bench_${turn}`
  const created_at = new Date().toISOString()
  const question = { id: `question_${turn}`, role: 'user', text: 'More?', run_id, created_at }
  const answer = { id: `answer_${turn}`, role: 'assistant', text: text.repeat(deltasOfTurn), run_id, created_at }
  const spent: Times = { delta: 0, message: 0, run: 0 }
  // As the stream brings it: a text that is read, checked and shown.
  const receive = (kind: Kind, members: object): void => {
    const data = JSON.stringify({ conversation_id: 'main', ...members })
    const start = performance.now()
    const event = readAgentEvent(kind, data)
    if (event && event.type !== 'renew') client.event(event)
    spent[kind] += performance.now() - start
  }

  const count = client.getSnapshot().messages.length
  receive('run', { run_id, status: 'running' })
  receive('message', { message: question })
  for (let seq = 0; seq < deltasOfTurn; seq++)
    receive('delta', { run_id, message_id: answer.id, seq, delta_text: text })
  if (client.getSnapshot().messages.at(-1)?.text !== answer.text) throw new Error('The streamed answer is not shown')
  receive('message', { message: answer })
  receive('run', { run_id, status: 'completed' })
  if (client.getSnapshot().messages.length !== count + 2) throw new Error('A message is not shown once')
  return { delta: spent.delta / deltasOfTurn, message: spent.message / 2, run: spent.run / 2 }
}

/** The same turns in a short and in a long conversation, side by side, so that a busy moment of the machine hits both. */
function playTurns(): { short: Times; long: Times }[] {
  const short = loadConversation(300)
  const long = loadConversation(3000)
  collectGarbage()
  const times = Array.from({ length: turns }, (_, turn) => ({
    short: playTurn(short, turn),
    long: playTurn(long, turn),
  }))
  short.dispose()
  long.dispose()
  return times
}

export const measureConversation: Group = async (report) => {
  // The first rounds warm the code, and the memory that new objects take.
  const times = Array.from({ length: 12 }, playTurns).slice(4).flat()
  for (const kind of kinds) {
    const long = median(times.map((turn) => turn.long[kind]))
    const short = median(times.map((turn) => turn.short[kind]))
    report({ name: `A streamed ${kind} with 3,000 messages loaded`, measured: long, limit: 1, unit: 'ms' })
    report({ name: '… against one with 300', measured: long / short, limit: 1.5, unit: 'times' })
  }
}
