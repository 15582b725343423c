import { expect, test } from 'vitest'
import type { JsonObject } from '#shared/checks.ts'
import { isNewEnough } from './connection.ts'
import { createTurnEvents, turnEndOf } from './turn-events.ts'

const turnId = 'turn'
const piece = (itemId: string, delta: string) => ({
  method: 'item/agentMessage/delta',
  params: { threadId: 'thread', turnId, itemId, delta },
})
const started = (item: JsonObject) => ({ method: 'item/started', params: { item, threadId: 'thread', turnId } })
const completed = (item: JsonObject) => ({ method: 'item/completed', params: { item, threadId: 'thread', turnId } })
const message = (id: string, text: string) => completed({ type: 'agentMessage', phase: null, id, text })
const command = { type: 'commandExecution', id: 'call', command: '/bin/bash -lc false', exitCode: null }
const search = { type: 'webSearch', id: 'search', query: 'dogs' }
const remote = { type: 'mcpToolCall', id: 'remote', server: 'tickets', tool: 'find_ticket' }

const text = (said: string) => ({ kind: 'text', text: said })
const replaced = (said: string) => ({ kind: 'text', text: said, replace: true })
const tool = (id: string, name: string, status: string) => ({
  kind: 'tool',
  tool: { id, name, status, nativeTurnId: turnId },
})

test.each([
  {
    what: 'messages with a line between them',
    notices: [
      started({ type: 'userMessage', id: 'said', content: [] }),
      piece('a', 'Let '),
      piece('a', 'me see.'),
      message('a', 'Let me see.'),
      piece('b', 'Done.'),
      message('b', 'Done.'),
    ],
    events: [text('Let '), text('me see.'), text('\n\nDone.')],
  },
  {
    what: 'a message that a broken line repeats under another name',
    notices: [
      message('a', 'First.'),
      piece('b', 'one '),
      piece('b', 'two '),
      piece('c', 'one '),
      piece('c', 'two'),
      message('c', 'one two'),
    ],
    events: [replaced('First.'), text('\n\none '), text('two '), replaced('First.\n\none '), text('two')],
  },
  {
    what: 'tools, each with what became of it',
    notices: [
      started({ ...command, status: 'inProgress' }),
      completed({ ...command, status: 'failed', exitCode: 1 }),
      completed({ type: 'fileChange', id: 'patch', changes: [], status: 'declined' }),
      completed({ ...remote, status: 'inProgress' }),
      started(search),
      completed(search),
      completed({ type: 'reasoning', id: 'thought', summary: [], content: [] }),
    ],
    events: [
      tool('call', 'exec', 'running'),
      tool('call', 'exec', 'failed'),
      tool('patch', 'edit', 'failed'),
      tool('remote', 'find_ticket', 'unknown'),
      tool('search', 'Search the web', 'running'),
      tool('search', 'Search the web', 'completed'),
    ],
  },
])('Codex reports $what', ({ notices, events }) => {
  expect(notices.map(createTurnEvents()).filter(Boolean)).toEqual(events)
})

test('the end of a turn names what the person can do about it', () => {
  const refusal = (codexErrorInfo: unknown) => turnEndOf({ status: 'failed', error: { message: '', codexErrorInfo } })
  expect(turnEndOf({ status: 'inProgress' })).toBeNull()
  expect(turnEndOf({ status: 'interrupted', error: null })).toEqual({ status: 'interrupted' })
  const signIn = { status: 'failed', failure: 'codex-sign-in' }
  const refused = { status: 'failed', failure: 'codex-turn-refused' }
  expect(refusal('unauthorized')).toEqual(signIn)
  expect(refusal({ httpConnectionFailed: { httpStatusCode: 401 } })).toEqual(signIn)
  expect(refusal({ responseStreamDisconnected: { httpStatusCode: 400 } })).toEqual(refused)
  expect(refusal('modelNotFound')).toEqual(refused)
  for (const other of ['usageLimitExceeded', { responseTooManyFailedAttempts: { httpStatusCode: 429 } }, null]) {
    expect(refusal(other)).toEqual({ status: 'failed' })
  }
})

test('an old Codex is not asked to work', () => {
  const versions = ['0.159.9', '0.160.0', '0.177.4', '1.2.0', '0.50.0-alpha']
  expect(versions.map((version) => isNewEnough(`quillmar_desktop/${version} (Debian 12.0.0; x86_64)`))).toEqual([
    ...[false, true, true, true, false],
  ])
  expect(isNewEnough('')).toBe(false)
})
