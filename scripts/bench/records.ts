import { validateCardSpec } from '#shared/records/cards/index.ts'
import { normalizeMessages } from '#shared/records/message.ts'
import { readAgentEvent } from '#ui/state/conversation/events.ts'
import { asks, did, says, tool, writeConversation } from '../../service/demo/build.ts'
import { type Group, timeCalls } from './figures.ts'

const reply = 'The morning sailing is full, so I moved both cars to the one at noon and told the drivers. '.repeat(8)

/** Half of the messages are replies with text and tools in parts. */
const writtenMessages = (count: number) =>
  writeConversation(
    'agent_bench',
    'main',
    'Bench',
    Array.from({ length: count }, (_, index) =>
      index % 2 === 0
        ? asks('What about the cars?')
        : did(
            { type: 'text', text: reply },
            tool('Read file', { detail: 'bookings.csv' }),
            tool('Run command', { detail: 'make report' }),
          ),
    ),
    { endedMinutesAgo: 1, pictures: new Map() },
  ).messages

export const measureRecords: Group = async (report) => {
  const messages: unknown = structuredClone(writtenMessages(1000))
  report({
    name: 'Normalise 1,000 messages with parts',
    measured: timeCalls(30, () => normalizeMessages(messages, validateCardSpec)),
    limit: 30,
    unit: 'ms',
  })
  const message = writeConversation('agent_bench', 'main', 'Bench', [asks('Go on'), says(reply)], {
    endedMinutesAgo: 1,
    pictures: new Map(),
  }).messages[1]
  const event = JSON.stringify({ conversation_id: 'main', message })
  report({
    name: 'Normalise a streamed event',
    measured: timeCalls(2000, () => readAgentEvent('message', event)),
    limit: 0.1,
    unit: 'ms',
  })
}
