import { expect, test } from 'vitest'
import { changedCopy } from './changed-copy.ts'
import { validateCardSpec } from './cards/index.ts'
import * as messages from './message.ts'
import * as messageParts from './message-part.ts'

const normalizeMessage = (value: unknown) => messages.normalizeMessage(value, validateCardSpec)
const normalizeMessages = (value: unknown) => messages.normalizeMessages(value, validateCardSpec)
const normalizeMessagePart = (value: unknown) => messageParts.normalizeMessagePart(value, validateCardSpec)

const link = { href: '/agents/agent_1/threads/t', thread: { agent_id: 'agent_1', conversation_id: 'thread:1' } }
const source = { tool: 'Tracker', url: 'https://tools.example/item', read_at: '2026-03-01T09:30:00Z' }

const parts = {
  model_change: { id: 'p1', type: 'model_change', from_model: 'small', to_model: 'large' },
  compaction: { id: 'p2', type: 'compaction', status: 'running' },
  text: { id: 'p3', type: 'text', text: '' },
  web_source: {
    id: 'p4',
    type: 'web_source',
    url: 'https://example.com/a',
    title: 'A',
    excerpt: 'Text',
    preview_url: 'https://example.com/a.png',
  },
  tool_activity: {
    id: 'p5',
    type: 'tool_activity',
    tool_call_id: 'call_1',
    label: 'Read',
    status: 'failed',
    detail: 'a.ts',
    error: 'Missing',
    resource_warnings: ['Low memory'],
    parent_tool_call_id: 'call_0',
    app: 'git_hub',
    app_name: 'Git',
    thread: { kind: 'created', title: 'Helper', ...link },
  },
  interaction: {
    id: 'p6',
    type: 'interaction',
    request_id: 'req_1',
    kind: 'choice',
    schema_version: 1,
    summary: '',
  },
  workflow_run: { id: 'p7', type: 'workflow_run', run_id: 'run_1', summary: '', run: { id: 'run_1', steps: [] } },
  workflow_proposal: {
    id: 'p8',
    type: 'workflow_proposal',
    proposal_id: `wp_${'a'.repeat(22)}`,
    summary: '',
    tool_call_id: 'call_1',
  },
  card: {
    id: 'p9',
    type: 'card',
    kind: 'funnel',
    schema_version: 1,
    spec: { kind: 'funnel', source, heading: 'Sign-ups', status: 'empty', steps: [] },
    summary: 'Nobody came',
    source_icon_url: 'https://tools.example/icon.png',
  },
}
type PartName = keyof typeof parts

const message = {
  id: 'm1',
  role: 'user',
  text: 'Hello',
  inherited_context: true,
  run_id: 'run_1',
  created_at: '2026-03-01T09:30:00Z',
  delivery: 'waiting',
  execution_run_id: 'run_2',
  thread_messages: [{ kind: 'report', title: 'Done', ...link, summary: 'All', body: '' }],
  sender: { id: 'user_1', name: 'Ada', avatar_url: null },
  relay_source: { provider: 'codex', device_name: 'Laptop' },
  images: [{ index: 7, filename: 'a.png', mime_type: 'image/png' }],
  files: [{ filename: 'a.txt' }],
  schema_version: 1,
  parts: Object.values(parts),
}

test('keeps every member of a full message and drops what it does not know', () => {
  expect(normalizeMessage(message)).toEqual(message)
  const withMore = { ...message, secret: 1, parts: message.parts.map((part) => ({ ...part, secret: 1 })) }
  expect(normalizeMessage(withMore)).toEqual(message)
})

test('one unreadable message leaves the others of its page', () => {
  const { parts: _parts, schema_version: _version, ...plain } = message
  const list = [
    message,
    changedCopy(message, 'id', 5),
    changedCopy(message, 'role', 'developer'),
    null,
    changedCopy(plain, 'text'),
    { ...message, text: null },
  ]
  const unsupported = { ...plain, text: 'Unsupported message content.' }
  expect(normalizeMessages(list)).toEqual([message, unsupported, { ...message, text: '' }])
  expect(() => normalizeMessages(null)).toThrow('Invalid conversation message')
  expect(() => normalizeMessage(list[1])).toThrow('Invalid conversation message')
})

const dropped: [path: string, value: unknown, goneMembers: string[]][] = [
  ['role', 'assistant', ['delivery', 'execution_run_id', 'thread_messages', 'sender', 'relay_source']],
  ['inherited_context', 1, ['inherited_context']],
  ['sender.name', ' ', ['sender', 'relay_source']],
  ['relay_source.provider', 'cursor', ['relay_source']],
  ['thread_messages', Array(11).fill(message.thread_messages[0]), ['thread_messages']],
  ['thread_messages', [message.thread_messages[0], { kind: 'report', title: ' ' }], ['thread_messages']],
]
test.each(dropped)('with %s %j drops what depends on it', (path, value, goneMembers) => {
  const changed = changedCopy(message, path, value)
  const kept = Object.fromEntries(Object.entries(changed).filter(([member]) => !goneMembers.includes(member)))
  expect(normalizeMessage(changed)).toEqual(kept)
})

test('keeps only usable images, and as many files as can be attached', () => {
  const image = message.images[0]!
  const images = [{ ...image, index: 8 }, { ...image, mime_type: 'image/svg+xml' }, null, image]
  const files = ['', ...Array(21).keys()].map((name) => ({ filename: String(name) }))
  expect(normalizeMessage({ ...message, images, files })).toMatchObject({ images: [image], files: files.slice(1, 21) })
})

test.each(['//evil.example', '/a b', '/a\\b', 'https://evil.example', `/${'a'.repeat(2048)}`])(
  'a thread message with the address %s keeps its title and loses its link',
  (href) => {
    const changed = changedCopy(message, 'thread_messages.0.href', href)
    expect(normalizeMessage(changed).thread_messages).toEqual([
      { kind: 'report', title: 'Done', summary: 'All', body: '' },
    ])
  },
)

const text = (id: string) => ({ id, type: 'text', text: 'Part' })
test.each([
  ['another schema version', { schema_version: 2 }],
  ['no schema version', { schema_version: undefined }],
  ['no parts', { parts: undefined }],
  ['an empty list', { parts: [] }],
  ['65 parts', { parts: Array.from({ length: 65 }, (_, index) => text(`${index}`)) }],
  ['one refused part', { parts: [text('a'), { ...text('b'), type: 'constructor' }, text('c')] }],
  ['a repeated id', { parts: [text('a'), text('a')] }],
])('falls back to the text on %s', (_, change) => {
  const { schema_version: _version, parts: _parts, ...plain } = message
  expect(normalizeMessage({ ...message, ...change })).toEqual(plain)
  expect(normalizeMessage({ ...message, ...change, text: '' }).text).toBe('Unsupported message content.')
})

const refused: [part: PartName, path: string, value: unknown][] = [
  ['text', 'id', '€'.repeat(86)],
  ['model_change', 'to_model', 'small'],
  ['compaction', 'status', 'done'],
  ['web_source', 'url', 'https://example.com/a b'],
  ['web_source', 'url', 'https://ada:secret@example.com/'],
  ['web_source', 'title', null],
  ['tool_activity', 'error', '😀'.repeat(201)],
  ['tool_activity', 'resource_warnings', ['', '', '', '', '']],
  ['tool_activity', 'parent_tool_call_id', ''],
  ['interaction', 'kind', 'toString'],
  ['interaction', 'schema_version', 2],
  ['workflow_proposal', 'proposal_id', `wp_${'a'.repeat(21)}`],
  ['card', 'summary', ' '],
  ['card', 'kind', 'constructor'],
  ['card', 'spec.heading', ''],
]
test.each(refused)('refuses a %s part with %s %j', (name, path, value) => {
  expect(normalizeMessagePart(changedCopy(parts[name], path, value))).toBeNull()
})

const lost: [part: PartName, path: string, value: unknown, member: string][] = [
  ['web_source', 'title', '', 'title'],
  ['web_source', 'preview_url', `https://a.example/${'a'.repeat(8175)}`, 'preview_url'],
  ['tool_activity', 'status', 'completed', 'error'],
  ['tool_activity', 'app', 'git-hub', 'app'],
  ['tool_activity', 'thread.title', '', 'thread'],
  ['workflow_run', 'run.id', 'run_2', 'run'],
  ['card', 'source_icon_url', 'data:image/png;base64,', 'source_icon_url'],
]
test.each(lost)('a %s part with %s %j loses only %s', (name, path, value, member) => {
  const changed = changedCopy(parts[name], path, value)
  expect(normalizeMessagePart(changed)).toEqual(changedCopy(changed, member))
})

test('measures a part in bytes of its JSON, without the icon address', () => {
  const filled = (bytes: number) => {
    const part = { id: 'p', type: 'text', text: '😀'.repeat(4000) }
    const rest = bytes - new TextEncoder().encode(JSON.stringify(part)).length
    return { ...part, text: part.text + 'a'.repeat(rest) }
  }
  expect(normalizeMessagePart(filled(16_384))).not.toBeNull()
  expect(normalizeMessagePart(filled(16_385))).toBeNull()
  const icon = `https://tools.example/${'a'.repeat(8000)}`
  const summary = '😀'.repeat(2000)
  const spec = { ...parts.card.spec, problem: { title: 'A', detail: '😀'.repeat(1000) } }
  expect(normalizeMessagePart({ ...parts.card, summary, spec, source_icon_url: icon })).not.toBeNull()
})

test('refuses a part that is nested too deeply to be written again', () => {
  const depth = 100_000
  const deep = JSON.parse(`${'{"0":'.repeat(depth)}1${'}'.repeat(depth)}`)
  expect(normalizeMessagePart({ ...parts.card, deep })).toBeNull()
})

test('a run that is too long for its message is left out of it', () => {
  const run = { id: 'run_1', checkpoint: { prompt: 'Pay?', preview: 'a'.repeat(20_000) } }
  const { run: _, ...rest } = parts.workflow_run
  expect(normalizeMessagePart({ ...parts.workflow_run, run })).toEqual(rest)
  expect(normalizeMessagePart({ ...rest, run, extra: 'a'.repeat(20_000) })).toBeNull()
})
