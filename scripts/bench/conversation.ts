import { readAgentEvent } from '#ui/workspace-state/conversation/events.ts'
import type { ConversationRecord } from '#ui/workspace-state/conversation/types.ts'
import { createConversationClient } from '#ui/workspace-state/conversation/client.ts'
import { createManyLines } from '../../service/demo/bulk.ts'
import { writeConversation } from '../../service/demo/build.ts'
import { type Group, median, timeCalls } from './figures.ts'

const pageSize = 80
const events = 500
const text = 'and more '

/** The conversation as the page has it after the person scrolled up through all of it. */
function loadConversation(count: number) {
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
  return client
}

function timeStreamedEvent(count: number): number {
  const client = loadConversation(count)
  const loaded = client.getSnapshot().conversation.messages.length
  if (loaded !== count) throw new Error(`${loaded} of ${count} messages are loaded`)
  client.event({ type: 'run', conversation_id: 'main', run_id: 'run_bench', status: 'running' })
  // As the stream brings it: a text that is read, checked and shown.
  const time = timeCalls(events, (seq) => {
    const data = { conversation_id: 'main', run_id: 'run_bench', message_id: 'msg_bench', seq, delta_text: text }
    const event = readAgentEvent('delta', JSON.stringify(data))
    if (event && event.type !== 'renew') client.event(event)
  })
  const reply = client.getSnapshot().messages.at(-1)
  if (reply?.text.length !== events * text.length) throw new Error('The streamed reply is not shown')
  client.dispose()
  return time
}

export const measureConversation: Group = async (report) => {
  const rounds = Array.from({ length: 6 }, () => ({ short: timeStreamedEvent(300), long: timeStreamedEvent(3000) }))
  const counted = rounds.slice(1)
  const long = median(counted.map((round) => round.long))
  const short = median(counted.map((round) => round.short))
  report({ name: 'A streamed event with 3,000 messages loaded', measured: long, limit: 1, unit: 'ms' })
  report({ name: '… against one with 300', measured: long / short, limit: 1.5, unit: 'times' })
}
