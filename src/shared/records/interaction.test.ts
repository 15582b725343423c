import { describe, expect, test } from 'vitest'
import { changedCopy } from './changed-copy.ts'
import { interactionFromEnvelope, parseInteraction } from './interaction.ts'
import { type InteractionKind, interactionKinds } from './interaction-kinds.ts'

const source = { tool: 'Tracker', url: 'https://tools.example/item', read_at: '2026-03-01T09:30:00Z' }
const icon = { source_icon_url: 'https://tools.example/icon.png' }
const noun = { one: 'issue', many: 'issues' }
const connection = { id: 'conn_1', generation: 3, name: 'Tracker', toolkit: 'tracker', identity_label: null }
const grant = { repository_id: 'repo_1', permission: 'read', write_branches: ['main'], exclude_default_branch: true }
const revision = '0123456789abcdef0123456789abcdef01234567'
const skill = { name: 'write-tests', description: 'Writes tests', content: '# Tests', files: [], selected: true }
const skill_bundle = {
  source: { repository: 'ada/skills', revision, url: `https://github.com/ada/skills/tree/${revision}` },
  skills: [skill, { ...skill, name: 'review', files: [{ path: 'docs/a.md', content: '' }], selected: false }],
}
const new_agent = {
  name: 'Scout',
  slug: 'scout',
  visibility: 'private',
  configuration: {
    instructions: '',
    model_policy: { mode: 'platform_default' },
    work_repositories: [grant],
    connection_grants: ['conn_1:3'],
  },
  connections: [{ id: 'conn_1', generation: 3, name: 'Tracker', toolkit: 'tracker' }],
  repositories: [{ ...grant, name: 'ada/app' }],
  apps: [{ id: 'app_1', title: 'Board', name: 'board' }],
}
const records = {
  kind: 'records',
  source,
  heading: 'Issues',
  noun,
  fields: [{ key: 'title', label: 'Title', type: 'text' }],
  records: ['i1', 'i2', 'i3'].map((id) => ({ id, values: { title: id } })),
  select: 'multiple',
  actions: [
    { id: 'close', label: 'Close', kind: 'ask', needs_selection: true },
    { id: 'refresh', label: 'Refresh', kind: 'ask' },
  ],
}
const change = { field: 'State', type: 'status', before: null, after: { status: 'Done', tone: 'good' } }
const changes = {
  kind: 'changes',
  source,
  heading: 'Close issues',
  noun,
  verb: 'Close',
  apply: { id: 'apply', label: 'Apply', kind: 'write', tool: 'Tracker', as: 'Ada' },
  items: [
    { id: 'i1', title: 'One', changes: [change], included: true, irreversible: { what_is_lost: 'History' } },
    { id: 'i2', title: 'Two', statement: { language: 'sql', text: 'delete', effect: 'One row' } },
  ],
}
const form = {
  kind: 'form',
  source,
  heading: 'New issue',
  mode: 'write',
  fields: [{ key: 'title', label: 'Title', type: 'text' }],
  submit: { id: 'send', label: 'Send', kind: 'write', tool: 'Tracker', as: 'Ada' },
}

interface Sample {
  payload: Record<string, unknown>
  answer?: object
  result?: object
}

/** For each kind what it asks, and a confirming answer with its result. */
const samples: Record<InteractionKind, Sample> = {
  confirmation: { payload: {} },
  connection_enable: { payload: { connection }, result: { id: 'conn_1', generation: 3 } },
  connection_connect: {
    payload: {
      provider: { toolkit: 'tracker', name: 'Tracker', organization: 'Acme' },
      setup: { phase: 'connected' },
      connection,
    },
    result: { id: 'conn_1', generation: 3 },
  },
  repository_access: {
    payload: { repository: { ...grant, name: 'ada/app' }, expected_version: 2 },
    result: { repository: grant },
  },
  agent_archive: {
    payload: { agent: { id: 'agent_1', name: 'Scout', slug: 'scout' }, expected_version: 2 },
    result: { archived_agent_id: 'agent_1' },
  },
  agent_create: { payload: { new_agent }, result: { created_agent_id: 'agent_2', slug: 'scout' } },
  skill_install: {
    payload: { skill_bundle, shared_by: { id: 'agent_1', name: 'Scout', slug: 'scout' } },
    answer: { selected_skills: ['review'] },
    result: { skills: [{ name: 'review', status: 'failed', error: 'No room' }] },
  },
  slack_connect: {
    payload: {
      slack: {
        connect_url: 'https://app.example/api/slack/install?state=1',
        organization: 'Acme',
        workspace_name: null,
        account_connected: false,
      },
    },
    result: { workspace_name: 'Acme' },
  },
  slack_message: {
    payload: { slack_message: { channel: 'C1', channel_name: 'dev', thread_ts: '1.2', show_sent_using: true } },
    result: { status: 'sent', channel: 'C1', ts: '1.3', error: '' },
  },
  ostrel_run: {
    payload: {
      ostrel_target: { project_name: 'App', environment_name: 'Test', scenario_count: 1, scenario_names: [''] },
    },
    result: { project_id: 'project_1', run_id: 'verification_run_1' },
  },
  ostrel_deep_scan: {
    payload: { ostrel_deep_scan: { project_name: 'App', environment_name: 'Test', account_name: null } },
    result: {
      project_id: 'project_1',
      scan_id: 'tavploration_1',
      url: 'https://app.example/a/ostrel/deepscan/tavploration_1#top',
    },
  },
  ostrel_project_access: {
    payload: { ostrel_project: { id: 'project_1', name: 'App' } },
    result: { project_id: 'project_1' },
  },
  choice: {
    payload: {
      choice: {
        multiple: true,
        submit_label: 'Choose',
        options: [
          { value: 'a', label: 'A', description: '', recommended: true },
          { value: 'b', label: 'B' },
        ],
      },
      source: { tool: 'Tracker', path: '', url: 'HTTPS://tools.example' },
      ...icon,
    },
    answer: { choices: ['a', 'b'] },
  },
  records: { payload: { records, ...icon }, answer: { action: 'close', choices: ['i1', 'i3'] } },
  changes: {
    payload: { changes, allowed_for_agent: { granted_by: 'Ada', granted_at: '2026-03-01T09:30:00Z' }, ...icon },
    answer: { action: 'apply', choices: ['i1', 'i2'], always_allow: true },
  },
  form: { payload: { form, ...icon }, answer: { action: 'send', choices: [], values: { title: 'Fix' } } },
}

function open(kind: InteractionKind) {
  return {
    id: 'req_1',
    conversation_id: 'main',
    schema_version: 1,
    kind,
    revision: 1,
    status: 'awaiting_input',
    payload: { title: 'Title', description: '', ...samples[kind].payload },
    expires_at: 'later',
    capabilities: {
      can_respond: true,
      can_cancel: true,
      ...((kind === 'connection_connect' || kind === 'slack_connect') && { can_connect: true }),
      ...(kind === 'changes' && { can_always_allow: true }),
    },
    response: null as unknown,
    delivery: { status: 'none' } as object,
  }
}

function answered(kind: InteractionKind) {
  const { answer, result } = samples[kind]
  const head = { receipt_id: 'rec_1', actor_id: 'user_1', actor_name: '😀'.repeat(255), accepted_at: 'now' }
  return {
    ...open(kind),
    status: 'completed',
    response: { ...head, answer: { confirmed: true, ...answer }, ...(result && { result }) },
    delivery: { status: 'accepted', run_id: 'run_1', reason: '' },
  }
}

test.each(interactionKinds)('keeps a full %s request, open and answered', (kind) => {
  for (const record of [open(kind), answered(kind)]) {
    expect(parseInteraction(record)).toEqual(record)
    const payload = { ...record.payload, unknown: 1 }
    expect(interactionFromEnvelope({ interaction: { ...record, payload, unknown: 1 } })).toEqual(record)
  }
})

type Change = [kind: InteractionKind, path: string, value?: unknown]

const refusedRequests: Change[] = [
  ['confirmation', 'kind', 'constructor'],
  ['confirmation', 'response'],
  ['confirmation', 'revision', 0],
  ['confirmation', 'conversation_id', '€'.repeat(174)],
  ['confirmation', 'payload.choice', samples.choice.payload.choice],
  ['confirmation', 'payload.expected_version', 1],
  ['confirmation', 'capabilities.can_connect', false],
  ['confirmation', 'capabilities.can_always_allow', false],
  ['confirmation', 'delivery.run_id', null],
  ['slack_connect', 'capabilities.can_connect'],
  ['slack_connect', 'payload.slack.workspace_name'],
  ['slack_connect', 'payload.slack.connect_url', 'https://app.example/api/slack/install#a'],
  ['slack_connect', 'payload.slack.connect_url', 'http://app.example/api/slack/install'],
  ['connection_connect', 'payload.connection'],
  ['connection_connect', 'payload.connection.toolkit', 'other'],
  ['agent_archive', 'payload.expected_version'],
  ['slack_message', 'payload.slack_message.channel', 'C'.repeat(82)],
  ['slack_message', 'payload.slack_message.thread_ts', '12'],
  ['ostrel_deep_scan', 'payload.ostrel_deep_scan.account_name'],
  ['choice', 'payload.choice.options.1.value', 'a'],
  ['choice', 'payload.choice.options.1.recommended', true],
  ['choice', 'payload.choice.options.1.more', 1],
  ['choice', 'payload.source.url', 'http://tools.example'],
  ['records', 'payload.records.actions'],
  ['records', 'payload.source', samples.choice.payload.source],
  ['changes', 'payload.changes.items.0.statement', changes.items[1]!.statement],
  ['changes', 'payload.changes.items.0.changes'],
  ['changes', 'payload.changes.items.0.changes.0.before'],
  ['changes', 'payload.changes.items.1.statement.language', 'graphql'],
  ['changes', 'payload.changes.items.1.id', 'i1'],
  ['changes', 'payload.allowed_for_agent.granted_at', 'once'],
]
test.each(refusedRequests)('refuses a %s request with %s: %j', (kind, path, value) => {
  expect(parseInteraction(changedCopy(open(kind), path, value))).toBeNull()
})

const refusedAnswers: Change[] = [
  ['confirmation', 'response.actor_name', null],
  ['confirmation', 'response.answer.choices', []],
  ['confirmation', 'response.answer.action', 'a'],
  ['confirmation', 'response.result', {}],
  ['agent_create', 'response.result'],
  ['agent_create', 'response.answer.confirmed', false],
  ['agent_create', 'response.result.slug', 'other'],
  ['agent_archive', 'response.result.archived_agent_id', 'agent_2'],
  ['repository_access', 'response.result.repository.permission', 'write'],
  ['connection_connect', 'response.result'],
  ['connection_enable', 'response.result.generation', 4],
  ['ostrel_deep_scan', 'response.result.url', 'http://app.example/ostrel/deepscan/tavploration_1'],
  ['ostrel_deep_scan', 'response.result.url', 'https://app.example/ostrel/deepscan/tavploration_2'],
  ['skill_install', 'response.answer.selected_skills'],
  ['skill_install', 'response.answer.selected_skills', []],
  ['skill_install', 'response.answer.selected_skills', ['constructor']],
  ['skill_install', 'response.result.skills', []],
  ['skill_install', 'response.result.skills.0.status', 'skipped'],
  ['choice', 'payload.choice.multiple', false],
  ['choice', 'response.answer.choices', ['c']],
  ['choice', 'response.answer.choices', []],
  ['choice', 'response.answer.confirmed', false],
  ['records', 'response.answer.action', 'other'],
  ['records', 'response.answer.action', 'refresh'],
  ['records', 'response.answer.action'],
  ['records', 'payload.records.select', 'single'],
  ['records', 'response.answer.choices', ['i1', 'i1']],
  ['changes', 'response.answer.action'],
  ['changes', 'response.answer.always_allow', false],
  ['changes', 'response.result', {}],
  ['form', 'response.answer.values', {}],
]
test.each(refusedAnswers)('refuses an answered %s request with %s: %j', (kind, path, value) => {
  expect(parseInteraction(changedCopy(answered(kind), path, value))).toBeNull()
})

const declined: [InteractionKind, object][] = [
  ['agent_create', {}],
  ['skill_install', { selected_skills: [] }],
  ['choice', { choices: [] }],
  ['records', { choices: [] }],
  ['changes', { choices: [] }],
  ['form', { choices: [] }],
]
test.each(declined)('keeps a declined %s request', (kind, members) => {
  const response = { receipt_id: 'r', actor_id: 'u', accepted_at: 'now', answer: { confirmed: false, ...members } }
  expect(parseInteraction({ ...open(kind), response })?.response).toEqual(response)
})

test('puts the chosen ones in the order of the offer', () => {
  for (const kind of ['choice', 'records', 'changes'] as const) {
    const record = answered(kind)
    const reversed = changedCopy(
      record,
      'response.answer.choices',
      (samples[kind].answer as { choices: string[] }).choices.toReversed(),
    )
    expect(parseInteraction(reversed)).toEqual(record)
  }
})

test('asks for a connection only once it can exist', () => {
  const record = changedCopy(open('connection_connect'), 'payload.connection')
  const authorizing = changedCopy(record, 'payload.setup.phase', 'authorizing')
  expect(parseInteraction(authorizing)).toBeNull()
  expect(parseInteraction(changedCopy(authorizing, 'capabilities.can_respond', false))).not.toBeNull()
  expect(parseInteraction(changedCopy(record, 'capabilities.can_respond', false))).toBeNull()
})

describe('size caps', () => {
  const bytesOf = (value: unknown) => new TextEncoder().encode(JSON.stringify(value)).length

  /** Members that no rule names count, too. */
  function filled(kind: InteractionKind, where: 'record' | 'payload', bytes: number) {
    const record = changedCopy(open(kind), 'payload.source_icon_url')
    const holder: Record<string, unknown> = where === 'record' ? record : record.payload
    holder.filler = '😀'
    holder.filler += 'a'.repeat(bytes - bytesOf(holder))
    return record
  }

  test.each([
    ['skill_install', 'record', 300],
    ['skill_install', 'payload', 272],
    ['agent_create', 'record', 144],
    ['form', 'payload', 16],
    ['confirmation', 'record', 16],
    ['confirmation', 'payload', 8],
  ] as const)('a %s %s holds %i KiB and no byte more', (kind, where, kibibytes) => {
    expect(parseInteraction(filled(kind, where, kibibytes * 1024))).not.toBeNull()
    expect(parseInteraction(filled(kind, where, kibibytes * 1024 + 1))).toBeNull()
  })

  test('the icon address does not count toward the payload', () => {
    const record = filled('records', 'payload', 16 * 1024)
    const source_icon_url = `https://tools.example/${'a'.repeat(8000)}`
    expect(parseInteraction({ ...record, payload: { ...record.payload, source_icon_url } })).not.toBeNull()
  })
})

const refusedBundles: Change[] = [
  ['skill_install', 'source.url', `https://github.com/ada/skills/blob/${revision}`],
  ['skill_install', 'source.url', `https://github.com/ada/skills/tree/${revision}?a`],
  ['skill_install', 'source.url', `https://github.com/ada/skills/tree/${revision}/a//b`],
  ['skill_install', 'source.url', `https://github.com/ada/skills/tree/${revision}/../../../eve/skills`],
  ['skill_install', 'source.url', `http://github.com/ada/skills/tree/${revision}`],
  ['skill_install', 'source.url', `https://github.com.evil.example/ada/skills/tree/${revision}`],
  ['skill_install', 'source.revision', revision.toUpperCase()],
  ['skill_install', 'skills.1.name', 'write-tests'],
  ['skill_install', 'skills.0.content', ' '],
  ['skill_install', 'skills.1.files.0.path', 'SKILL.md'],
  ['skill_install', 'skills.1.files.0.path', '../a'],
  ['skill_install', 'skills.1.files.0.path', '/a'],
  ['skill_install', 'skills.1.files.0.path', 'a\\b'],
  ['skill_install', 'skills.1.files.0.path', 'a\nb'],
  ['skill_install', 'skills.1.files.1', { path: 'docs/a.md', content: '' }],
  ['skill_install', 'skills.1.files.0.content', '\0'],
]
const refusedAgents: Change[] = [
  ['agent_create', 'configuration.more', 1],
  ['agent_create', 'configuration.instructions', '😀'.repeat(16_001)],
  ['agent_create', 'configuration.model_policy.more', 1],
  ['agent_create', 'configuration.connection_grants', ['conn_1:2']],
  ['agent_create', 'configuration.connection_grants', []],
  ['agent_create', 'repositories.0.permission', 'write'],
  ['agent_create', 'repositories.0.repository_id', 'repo-1'],
  ['agent_create', 'repositories', []],
  ['agent_create', 'slug', null],
]
test.each([...refusedBundles, ...refusedAgents])('refuses a %s payload with %s: %j', (kind, path, value) => {
  const member = kind === 'skill_install' ? 'skill_bundle' : 'new_agent'
  expect(parseInteraction(changedCopy(open(kind), `payload.${member}.${path}`, value))).toBeNull()
})

const acceptedPayloads: Change[] = [
  ['skill_install', 'payload.skill_bundle.source.url', `https://GitHub.com/ada/skills/tree/${revision}/a/b`],
  ['agent_create', 'payload.new_agent.configuration.instructions', '😀'.repeat(16_000)],
  ['agent_create', 'payload.new_agent.configuration.model_policy', { provider: 'a', model: 'b' }],
  ['slack_message', 'payload.slack_message.channel', 'C'.repeat(81)],
]
test.each(acceptedPayloads)('accepts a %s request with %s: %j', (kind, path, value) => {
  const record = changedCopy(open(kind), path, value)
  expect(parseInteraction(record)).toEqual(record)
})
