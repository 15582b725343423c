import type { Agent, Conversation, ThreadDetails } from '../workspace.ts'
import { asks, type Pictures, says, writeConversation } from './build.ts'

interface ThreadSketch {
  readonly id: string
  readonly title: string
  readonly group: NonNullable<Conversation['group']>
  readonly details?: ThreadDetails
  readonly parentId?: string
  readonly isRunning?: boolean
}

const sketches: Readonly<Record<string, readonly ThreadSketch[]>> = {
  agent_juniper: [
    {
      id: 'thread_checkout_fix',
      title: 'Ship the checkout fix',
      group: 'waiting',
      details: {
        kind: 'thread',
        execution: { kind: 'sandbox', repository_name: 'tern/booking', branch: 'one-sailing' },
      },
    },
    { id: 'thread_phone_tests', title: 'Run the phone tests', group: 'working', parentId: 'thread_checkout_fix' },
    {
      id: 'thread_test_runner',
      title: 'Phone test runner',
      group: 'working',
      parentId: 'thread_phone_tests',
      details: { kind: 'subagent' },
    },
  ],
  agent_ledger: [
    {
      id: 'thread_may',
      title: 'Close May',
      group: 'needs',
      details: { kind: 'thread', attention: 'Which rate applies?' },
    },
    { id: 'thread_bank', title: 'Match refunds to bank lines', group: 'done', parentId: 'thread_may' },
    { id: 'thread_tax', title: 'Prepare the tax report', group: 'queued' },
  ],
  agent_front_desk: [
    { id: 'thread_night', title: 'Night shift, 41 guests', group: 'done' },
    { id: 'thread_dog', title: 'A dog 3 kg above the rule', group: 'needs' },
  ],
  agent_pricing_watch: [
    { id: 'thread_baltic', title: 'Compare Baltic fares', group: 'done' },
    { id: 'thread_summer', title: 'Model the summer fares', group: 'failed' },
  ],
}

function addThread(agent: Agent, sketch: ThreadSketch, index: number, pictures: Pictures): void {
  const { id, title, group, details = { kind: 'thread' }, parentId = 'main', isRunning = group === 'working' } = sketch
  const lines = [asks(title), says(isRunning ? 'On it.' : 'That is where it stands.')]
  const options = { endedMinutesAgo: 4 + index * 7, pictures, parentId, isRunning }
  const thread = writeConversation(agent.id, id, title, lines, options)
  thread.group = group
  thread.details = details
  agent.conversations.set(id, thread)
}

export function addTeamThreads(agents: readonly Agent[], pictures: Pictures): void {
  for (const agent of agents)
    for (const [index, sketch] of (sketches[agent.id] ?? []).entries()) addThread(agent, sketch, index, pictures)
}
