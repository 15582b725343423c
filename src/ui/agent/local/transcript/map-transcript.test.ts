import { expect, test } from 'vitest'
import type {
  LocalEvent,
  LocalEventContent,
  LocalHistory,
  LocalOperation,
  NativeCodexTurn,
} from '#shared/local-agents/records.ts'
import { assetsOf, createLocalTranscriptMap, type LocalTranscript, noticeOf } from './map-transcript.ts'

const peerId = '11111111-2222-4333-8444-555555555555'
const peers = [{ id: peerId, name: 'Scratch' }]
const picture = { id: 'asset', name: 'map.png', bytes: 10 }

interface Turn extends Partial<LocalOperation> {
  readonly events?: readonly LocalEventContent[]
}

function historyOf(turns: readonly Turn[], rest: Partial<LocalHistory> = {}): LocalHistory {
  let cursor = 0
  const operations = turns.map((turn, place): LocalOperation => ({
    id: `t${place}`,
    threadId: 'thread',
    text: 'Hi',
    status: 'completed',
    ...turn,
  }))
  const events = turns.flatMap(({ events = [] }, place) =>
    events.map((event) => ({ ...event, cursor: ++cursor, operationId: `t${place}` }) as LocalEvent),
  )
  return { operations, events, next: null, ...rest }
}

/** Each message in one line: who, what, and what stands around it. */
const linesOf = ({ messages }: LocalTranscript): string[] =>
  messages.map((message) => {
    const [part] = message.parts ?? []
    const call = part?.type === 'tool_activity' ? `[${part.label}: ${part.status}]` : ''
    const marks = [
      message.streaming && 'streaming',
      message.interrupted && 'interrupted',
      message.sender?.name,
      assetsOf(message)?.map(({ name }) => name),
      noticeOf(message)?.split('.', 1)[0],
    ]
    return [message.role, message.text, call, ...marks.filter(Boolean)].filter(Boolean).join(' | ')
  })

const says = (text: string): LocalEventContent => ({ kind: 'text', text })
const tool = (name: string, phase: 'started' | 'completed'): LocalEventContent => ({ kind: 'tool', name, phase })
const nativeTurn = (id: string, said: string, status = 'completed'): NativeCodexTurn => ({
  id,
  status,
  items: [
    { id: 'u', kind: 'user', text: 'Hi' },
    { id: 'x', kind: 'tool', label: 'Run tests', status: 'completed' },
    { id: 'x', kind: 'tool', label: 'Run tests', status: 'completed' },
    { id: 'a', kind: 'assistant', text: said },
  ],
})

test.each<[string, LocalHistory, readonly NativeCodexTurn[], readonly string[]]>([
  [
    'a reply that grows after a finished and a running call',
    historyOf([
      {
        status: 'running',
        events: [tool('read', 'started'), tool('read', 'completed'), tool('bash', 'started'), says('So '), says('far')],
      },
    ]),
    [],
    [
      'user | Hi',
      'assistant | [Read file: completed]',
      'assistant | [Run command: running]',
      'assistant | So far | streaming',
    ],
  ],
  [
    'a call without an end, and a reply that was begun anew',
    historyOf([{ events: [tool('Weather', 'started'), says('Old'), { kind: 'text', text: 'New', replace: true }] }]),
    [],
    ['user | Hi', 'assistant | [Weather: unknown]', 'assistant | New'],
  ],
  [
    'turns that did not end well',
    historyOf([
      { status: 'interrupted' },
      { status: 'failed' },
      { events: [{ kind: 'status', status: 'failed', failure: 'direct-auth' }] },
      { events: [{ kind: 'status', status: 'failed', failure: 'from a later version' }] },
      { status: 'unknown' },
    ]),
    [],
    [
      'user | Hi',
      'assistant | interrupted',
      'user | Hi',
      'assistant | The runtime could not complete this turn',
      'user | Hi',
      'assistant | Check the provider key and model access in Agent settings',
      'user | Hi',
      'user | Hi',
      'assistant | The outcome is unknown',
    ],
  ],
  [
    'other agents by their names, and files on both sides',
    historyOf([
      { text: `Ask @local-${peerId} about it`, attachments: [picture] },
      { senderAgentId: peerId, events: [{ kind: 'artifact', asset: picture }] },
      { senderAgentId: 'gone' },
    ]),
    [],
    [
      'user | Ask @Scratch about it | map.png',
      'user | Hi | From Scratch',
      'assistant | map.png',
      'user | Hi | From a Local agent',
    ],
  ],
  [
    'what the runtime remembers, once and in its own order',
    historyOf(
      [
        { nativeTurnId: 'n2', events: [says('All\n\ndone')] },
        { nativeTurnId: 'n3', events: [says('Other words')] },
      ],
      {
        imported: [{ role: 'user', text: 'Before' }],
      },
    ),
    [
      nativeTurn('n1', 'Elsewhere'),
      nativeTurn('n2', 'All done'),
      nativeTurn('n3', 'Words'),
      nativeTurn('n4', 'Cut', 'interrupted'),
    ],
    [
      'user | Before',
      'user | Hi',
      'assistant | [Run tests: completed]',
      'assistant | Elsewhere',
      'user | Hi',
      'assistant | [Run tests: completed]',
      'assistant | All done',
      'user | Hi',
      'assistant | Other words',
      'user | Hi',
      'assistant | [Run tests: completed]',
      'assistant | Cut | interrupted',
    ],
  ],
])('shows %s', (_, history, turns, lines) => {
  const transcript = createLocalTranscriptMap()(history, peers, { turns })
  expect(linesOf(transcript)).toEqual(lines)
  expect(new Set(transcript.messages.map(({ id }) => id)).size).toBe(lines.length)
})

test('a turn stands there once before it has a name of its own, and its reply keeps its own', () => {
  const map = createLocalTranscriptMap()
  const turns = [nativeTurn('other', 'Elsewhere'), nativeTurn('own', 'Let me see.Done')]
  const said = says('Let me see.\n\nDone')
  const running = map(historyOf([{ status: 'running', events: [said] }]), peers, { turns })
  const ended = map(historyOf([{ nativeTurnId: 'own', events: [said] }]), peers, { turns })
  const lost = map(historyOf([{ status: 'interrupted' }, { status: 'failed' }]), peers, {
    turns: [nativeTurn('own', 'Cut', 'interrupted'), nativeTurn('agent', 'Hello')],
  })
  for (const { messages } of [running, ended]) {
    expect(messages.filter(({ role }) => role === 'user')).toHaveLength(2)
    expect(messages.at(-1)?.id).toBe('local-reply:t0')
  }
  expect(linesOf(lost).filter((line) => line.startsWith('user'))).toHaveLength(3)
})

test('turns without news keep their messages', () => {
  const map = createLocalTranscriptMap()
  const history = historyOf([{ events: [says('One')] }, { status: 'running', events: [says('Two')] }])
  const before = map(history, peers).messages
  const more: LocalEvent = { cursor: 9, operationId: 't1', kind: 'text', text: ' and' }
  const after = map({ ...history, events: [...history.events, more] }, peers).messages
  expect(after.map((message, place) => message === before[place])).toEqual([true, true, false, false])
  expect(after.at(-1)?.text).toBe('Two and')
})

test('after a correction in the agent’s settings, the end of a failed conversation leads to a new one', () => {
  const map = createLocalTranscriptMap()
  const failed: Turn = { events: [{ kind: 'status', status: 'failed', failure: 'direct-model' }] }
  const history = historyOf([failed, failed])
  const notices = (isOutdated: boolean) =>
    map(history, peers, null, isOutdated)
      .messages.filter(({ role }) => role === 'assistant')
      .map((message) => noticeOf(message)?.includes('New conversations'))
  expect(notices(false)).toEqual([false, false])
  expect(notices(true)).toEqual([false, true])
})
