import { expect, test } from 'vitest'
import type { BridgedRequest } from '#bridge/records.ts'
import { type ApiClient, createApiClient } from './api-client.ts'

/** A client whose every request gets the same text as its answer. */
function clientAnswering(body: string, status = 200) {
  const sent: BridgedRequest[] = []
  const api = createApiClient({
    async request(request) {
      sent.push(request)
      return { status, headers: {}, body: new TextEncoder().encode(body) }
    },
  })
  return { api, sent }
}

const agent = { organizationId: 'org_1', agentId: 'agent/1' }
const conversation = { ...agent, conversationId: 'main' }
const run = { ...agent, runId: '..' }

const answers: [name: string, answer: unknown, call: (api: ApiClient) => Promise<unknown>, expected: unknown][] = [
  [
    'commands',
    { commands: [{ name: 'usage', source: 'command' }, { source: 'command' }, null, { name: 5 }] },
    ({ conversations }) => conversations.commands(conversation),
    [{ name: 'usage', display_name: 'usage', description: '', source: 'command', skill_model_visible: false }],
  ],
  [
    'teammates',
    { browsers: 'odd', agents: [{ id: 'a', name: 'Ines', slug: 'ines' }, { id: 'b' }] },
    async ({ conversations }) =>
      (await conversations.composerSuggestions({ ...conversation, kind: 'agents' })).map(({ name }) => name),
    ['ines'],
  ],
  [
    'threads',
    { threads: [{ id: 't', title: 5 }, { title: 'No id' }], local_threads: null },
    async ({ conversations }) => (await conversations.threads(conversation)).threads,
    [{ id: 't' }],
  ],
  [
    'the news of local threads',
    { threads: [], local_activities: { l: { archived: true, can_archive: 'odd', status: null, id: 5 }, m: null } },
    async ({ conversations }) => (await conversations.threads(conversation)).local_activities,
    { l: { archived: true, status: null } },
  ],
  [
    'accounts for a new agent',
    { connections: [{ id: 'c', name: 'Tracker', toolkit: 'tracker', reference: 'c:3', can_enable: true }] },
    async ({ store }) => (await store.enableable(agent)).connections.map(({ reference }) => reference),
    ['c:3'],
  ],
  [
    'documents',
    { artefacts: [{ slug: 'fares', title: 'Fares' }, { title: 'Neither' }], pagination: { next: null } },
    async ({ documents }) => (await documents.list(agent)).documents,
    [{ id: 'fares', slug: 'fares', title: 'Fares' }],
  ],
  [
    'secrets',
    { version: 'v7', variables: [{ name: 'TOKEN' }] },
    ({ sidebar }) => sidebar.environment(agent),
    { version: 'v7', variables: [{ name: 'TOKEN', setup_only: false }] },
  ],
  [
    'the settings of an agent without instructions',
    { version: 'v1', can_manage: true, instructions: null },
    ({ sidebar }) => sidebar.settings(agent),
    { version: 'v1', can_manage: true, instructions: '' },
  ],
  [
    'the plans of a shared agent',
    { available: false, reason: 'shared', can_make_private: true, sharing_version: 3, version: null, login: null },
    async ({ sidebar }) => (await sidebar.subscriptions(agent)).sharing_version,
    3,
  ],
  [
    'a waiting message with a card',
    {
      messages: [],
      pending_inputs: [
        {
          id: 'm',
          role: 'user',
          text: 'See',
          schema_version: 1,
          parts: [{ id: 'p', type: 'card', schema_version: 1, summary: 'Trips', spec: {} }],
        },
      ],
    },
    async ({ conversations }) => (await conversations.read(conversation)).pending_inputs?.map(({ text }) => text),
    ['See'],
  ],
  ['an account', { id: 'user_1', name: { odd: 1 } }, (api) => api.me(), { id: 'user_1', organizations: [] }],
]
test.each(answers)('of %s, only what can be read comes through', async (_, answer, call, expected) => {
  expect(await call(clientAnswering(JSON.stringify(answer)).api)).toEqual(expected)
})

test('an answer to a change may say as little as that it was made', async () => {
  const call = { organizationId: 'org_1', toolkit: 'tracker', name: 'Tracker' }
  expect(await clientAnswering('{"connection":{"id":"c"}}').api.store.create(call)).toEqual({ id: 'c' })
  const upload = { ...agent, attachmentId: 'a' }
  const { conversations } = clientAnswering('{"status":"ready"}').api
  expect(await conversations.completeAttachment(upload)).toEqual({ id: 'a', status: 'ready' })
})

test('an answer without what was asked for fails in plain words', async () => {
  const { api } = clientAnswering('{}')
  await expect(api.conversations.threads(conversation)).rejects.toThrow('could not be read')
  await expect(api.me()).rejects.toThrow('could not be read')
  await expect(clientAnswering('not here').api.conversations.preview('https://a.example/?token=t')).rejects.toThrow(
    'Source preview unavailable',
  )
})

test('a call is put together from what it takes', async () => {
  const { api, sent } = clientAnswering('OK')
  await api.conversations.dismissWorkflowRunStop({ ...agent, runId: 'run 1' })
  await expect(api.conversations.dismissWorkflowRunStop(run)).rejects.toThrow('Invalid service path')
  const keepConnections = [{ id: 'c', generation: 2 }]
  const sharing = { ...agent, expectedVersion: 3, visibility: 'organization', keepConnections } as const
  await expect(api.agents.share(sharing)).rejects.toThrow('could not be read')
  const path = '/api/v1/organizations/org_1/agents/agent%2F1'
  expect(sent).toMatchObject([
    { method: 'POST', path: `${path}/orlet/workflow_runs/run%201/stop_notice/dismissal` },
    {
      method: 'PATCH',
      path: `${path}/sharing`,
      body: '{"expected_version":3,"visibility":"organization","keep_connections":[{"id":"c","generation":2}]}',
    },
  ])
})
