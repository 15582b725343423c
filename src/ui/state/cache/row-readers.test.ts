import { expect, test } from 'vitest'
import { conversationKey } from '#shared/keys.ts'
import { keepKnownAgents } from './known-agents.ts'
import { localRowReaders } from './row-readers.ts'
import type { AgentRow } from './rows.ts'

const id = conversationKey('agent_1', 'thread_1')
const operation = {
  organizationId: 'org_1',
  agentId: 'agent_1',
  conversationId: 'thread_1',
  text: 'Sent',
  key: 'key_1',
}

test.each([
  ['nothing but a text', { id, text: 'Typed' }, { text: 'Typed' }],
  ['a message on its way', { id, text: 'Typed', operation }, { text: 'Typed', operation }],
  [
    'a message that lost its key',
    { id, text: 'Typed', operation: { ...operation, key: null } },
    { text: 'Sent\n\nTyped' },
  ],
  ['no text', { id, text: 5, operation: 'odd' }, { text: '' }],
  [
    'attachments of all kinds',
    { id, text: '', attachments: [null, { fileName: 'a' }, 'b'] },
    { text: '', attachments: [] },
  ],
])('a draft with %s keeps what was written', (_, row, expected) => {
  expect(localRowReaders.drafts(row)).toEqual({ id, agentId: 'agent_1', conversationId: 'thread_1', ...expected })
})

const known = ['a', 'b', 'c', 'd'].map((name, position): AgentRow => {
  return { id: name, value: { id: name, name: `old ${name}`, status: 'active' }, position, mainDraftId: name }
})
const fresh = (name: string) => ({ id: name, agent: { id: name, name: `new ${name}`, status: 'active' } })
const unread = (name: string | null) => ({ id: name, agent: null })

test.each([
  ['all are read', [fresh('b'), fresh('a')], ['new b', 'new a']],
  ['a known one is not read', [fresh('b'), unread('a'), fresh('c'), fresh('d')], ['new b', 'old a', 'new c', 'new d']],
  ['a new one is not read', [fresh('a'), unread('x')], ['new a']],
  ['one has no id', [fresh('a'), unread(null), fresh('c'), fresh('d')], ['new a', 'old b', 'new c', 'new d']],
  ['several have no id', [unread(null), fresh('d'), unread(null)], ['old a', 'new d', 'old b', 'old c']],
])('when %s, the roster loses nobody whom it knows', (_, listed, names) => {
  expect(keepKnownAgents(listed, known).map(({ name }) => name)).toEqual(names)
})
