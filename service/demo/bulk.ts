import { type Agent, type Conversation, createConversation } from '../workspace.ts'
import { asks, createAgent, did, type Line, type Pictures, says, tool, writeConversation } from './build.ts'
import { codeReply, plainReplies, tableReply } from './reply-texts.ts'

const towns = ['Kiel', 'Gothenburg', 'Rostock', 'Trelleborg', 'Ystad', 'Gdynia', 'Klaipeda', 'Turku', 'Visby', 'Malmo']
const duties = ['Bookings', 'Refunds', 'Crew', 'Cargo', 'Fuel', 'Weather', 'Press', 'Kitchen', 'Cabins', 'Safety']

/** Adds plain agents until there are `count`, or leaves out those above it. */
export function createManyAgents(first: readonly Agent[], count: number, pictures: Pictures): Agent[] {
  const more = Array.from({ length: Math.max(0, count - first.length) }, (_, index) => {
    const name = `${towns[index % 10]} ${duties[Math.floor(index / 10) % 10]} ${index + 1}`
    const id = `agent_${name.toLowerCase().replaceAll(' ', '_')}`
    const lines = [asks('Anything new today?'), says(plainReplies[index % 3]!)]
    const main = writeConversation(id, 'main', name, lines, { endedMinutesAgo: 60 + index, pictures })
    return createAgent({
      name,
      role: 'Looks after one thing',
      preview: 'Nothing new today',
      avatar: {},
      conversations: new Map([['main', main]]),
    })
  })
  return [...first, ...more].slice(0, count)
}

export function createManyLines(count: number): Line[] {
  return Array.from({ length: count }, (_, index) => {
    const turn = Math.floor(index / 4)
    if (index % 4 === 0) return asks(`Question ${turn + 1}: what about the sailing to ${towns[turn % 10]}?`)
    if (index % 4 === 1)
      return did(tool('Read file', { detail: `sailings/${turn}.csv` }), tool('Run command', { detail: 'make report' }))
    if (index % 4 === 2) return says(plainReplies[turn % 3]!)
    return says(turn % 10 === 0 ? codeReply : turn % 10 === 5 ? tableReply : `That was answer ${turn + 1}.`, {
      after: 0,
    })
  })
}

export function createManyThreads(count: number): Conversation[] {
  return Array.from({ length: count }, (_, index) => ({
    ...createConversation(
      `thread_bulk_${index}`,
      `${duties[index % 10]} for ${towns[Math.floor(index / 10) % 10]}`,
      'main',
    ),
    updatedAt: new Date(Date.now() - (index + 60) * 60_000).toISOString(),
    details: { kind: 'thread', ...(index % 7 === 0 && { attention: 'The harbour has not answered yet' }) },
  }))
}
