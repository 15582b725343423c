import { expect, test, vi } from 'vitest'
import type { AttachmentDraft } from '../api/attachments.ts'
import type { AgentSummary, RoutinesPage } from '../api/records.ts'
import type { ConversationRecord } from '../conversation/types.ts'
import { followRows } from './follow-rows.ts'
import type { Row } from './rows.ts'
import { createScriptedWorkspace, Refusal } from './testing/scripted-workspace.ts'
import type { DraftRecord } from './rows.ts'
import type { WorkspaceCache } from './types.ts'

const agent = (id: string, more: Partial<AgentSummary> = {}): AgentSummary => ({
  id,
  name: `Agent ${id}`,
  status: 'ready',
  ...more,
})

const conversation = (count: number, text = 'Hello'): ConversationRecord => ({
  conversation_id: 'main',
  can_send: true,
  has_active_run: false,
  messages: Array.from({ length: count }, (_, index) => ({
    id: `message_${index}`,
    role: index % 2 ? 'assistant' : 'user',
    text: `${text} ${index}`,
    created_at: '2026-01-01T00:00:00Z',
  })),
})

const rosterOf = (...ids: string[]) => ({ agents: ids.map((id) => agent(id)), pagination: {} })
const shownRoster = (cache: WorkspaceCache) => cache.roster.toArray.map(({ id }) => id)
const draft = (more: Partial<DraftRecord> = {}): DraftRecord => ({
  id: '["a","main"]',
  agentId: 'a',
  conversationId: 'main',
  text: '',
  ...more,
})

test('after a restart without a network, the roster and the last conversation are there', async () => {
  await using workspace = await createScriptedWorkspace({
    'GET /agents/page/roster': (query) =>
      query.get('cursor')
        ? { agents: [agent('c')], pagination: {} }
        : { pinned_agent: agent('b'), agents: [agent('a')], pagination: { next: '2' } },
  })
  await workspace.cache.hydrate()
  await vi.waitFor(() => expect(shownRoster(workspace.cache)).toEqual(['b', 'a', 'c']))
  await workspace.cache.saveConversation('a', conversation(80))
  await workspace.cache.saveHistoryMarker('a', 7)
  await workspace.cache.saveConversation('a', conversation(81))
  await workspace.cache.saveSelection('a')
  await workspace.cache.saveActivity({
    id: 'a',
    latestMessageId: 'message_79',
    readMessageId: null,
    notifiedMessageId: null,
    deliveredMessageId: null,
    knownMessageIds: [],
    knownNoticeIds: [],
  })

  delete workspace.routes['GET /agents/page/roster']
  const cache = await workspace.restart()
  await cache.hydrate()
  expect(cache.selections.get('workspace')).toMatchObject({ agentId: 'a', conversationId: 'main' })
  expect(cache.conversations.get('["a","main"]')).toMatchObject({ value: conversation(80), marker: 7 })
  await vi.waitFor(() => expect(shownRoster(cache)).toEqual(['b', 'a', 'c']))
  expect(cache.roster.get('a')).toMatchObject({ agent: agent('a'), activity: { latestMessageId: 'message_79' } })
  await vi.waitFor(() => expect(cache.agents.health.failureReason?.cause).toBeInstanceOf(Error))

  workspace.routes['GET /agents/page/roster'] = () => rosterOf('c')
  await cache.agents.utils.refetch({ throwOnError: true })
  expect(shownRoster(cache)).toEqual(['c'])
  expect(cache.agents.health.failureReason).toBeNull()
})

test('a first load that failed recovers when the service is back', async () => {
  await using workspace = await createScriptedWorkspace({})
  delete workspace.routes['GET /agents/page/roster']
  await workspace.cache.hydrate()
  await expect(workspace.cache.agents.preload()).rejects.toThrow('No network')
  workspace.routes['GET /agents/page/roster'] = () => rosterOf('a')
  await workspace.cache.agents.utils.refetch()
  await workspace.cache.agents.preload()
  await vi.waitFor(() => expect(shownRoster(workspace.cache)).toEqual(['a']))
})

test('late answers bring nothing of a forgotten agent back', async () => {
  const gate = Promise.withResolvers<void>()
  const late = (answer: unknown) => () => gate.promise.then(() => answer)
  const ofAgent = '/agents/a/orlet'
  const image = new Blob(['picture'], { type: 'image/webp' })
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', await image.bytes())).toHex()
  await using workspace = await createScriptedWorkspace({
    'GET /agents/page/roster': () => rosterOf('a', 'b'),
    'GET /agents/page': () => ({ selected_agent: agent('a'), agents: [] }),
    [`GET ${ofAgent}`]: () => conversation(2),
    [`GET ${ofAgent}/settings`]: () => ({ can_manage: true, version: '1', instructions: '' }),
    [`GET ${ofAgent}/library`]: () => ({ items: [{ id: 'file' }] }),
    'GET /agents/a/avatar': () => image,
  })
  const { cache, file, routes } = workspace
  await cache.hydrate()
  const open = () => [
    cache.detail('a'),
    cache.settings('a'),
    cache.inspector('a').library,
    cache.avatars.image('a', digest),
  ]
  // As screens do that are still there when the access is lost.
  for (const collection of open()) followRows<Row>(collection, () => undefined)
  await Promise.all(open().map((collection) => collection.preload()))
  expect(await cache.warm(['a'])).toEqual(['a'])
  await cache.saveDraft(draft({ text: 'unsent' }))
  await cache.saveSelection('a')
  const collections = ['pages', 'conversations', 'selections', 'detail:a', 'settings:a', 'library:a', 'avatar-keys']
  const stored = async () => {
    const rows = await Promise.all([...collections, `avatar:a:image:${digest}`].map((id) => file.rows(id)))
    return rows.flat().map(({ id }) => id)
  }
  expect(await stored()).toHaveLength(9)

  for (const [route, answer] of Object.entries(routes)) {
    if (route !== 'GET /agents/page/roster') routes[route] = late(await answer(new URLSearchParams(), null))
  }
  const generation = cache.viewGeneration('a')
  const pending = [
    cache.warm(['a']),
    cache.inspector('a').loadLibrary('2'),
    ...open().map((collection) => collection.utils.refetch()),
  ]
  await vi.waitFor(() => expect(workspace.log.filter((route) => route === `GET ${ofAgent}/library`)).toHaveLength(3))
  await cache.forgetAgent('a')
  gate.resolve()
  await Promise.allSettled(pending)
  await cache.saveConversation('a', conversation(3), generation)
  await cache.saveWorkspace('a', { section: 'files' }, generation)
  await cache.inspector('b').restoreRepositories()
  expect(await stored()).toEqual(['workspace'])
  expect(cache.getDraft('["a","main"]')?.text).toBe('unsent')
  expect(shownRoster(cache)).toEqual(['a', 'b'])
})

test('quick moves keep the order of the person until the service has settled all of them', async () => {
  let order = ['a', 'b', 'c', 'd']
  const bodies: unknown[] = []
  const move = (id: string, next: string[] | Refusal) => async (_: unknown, body: unknown) => {
    bodies.push([id, body])
    await new Promise((resolve) => setTimeout(resolve, 20))
    if (next instanceof Refusal) return next
    order = next
    return {}
  }
  await using workspace = await createScriptedWorkspace({
    'GET /agents/page/roster': () => rosterOf(...order),
    'PATCH /agents/d/roster_position': move('d', ['d', 'a', 'b', 'c']),
    'PATCH /agents/c/roster_position': move('c', new Refusal(409)),
    'PATCH /agents/a/roster_position': move('a', ['d', 'b', 'c', 'a']),
  })
  const { cache } = workspace
  await cache.hydrate()
  await vi.waitFor(() => expect(shownRoster(cache)).toHaveLength(4))
  const seen: string[] = []
  followRows(cache.roster, () => seen.push(shownRoster(cache).join('')))
  const unhandled = vi.fn()
  process.on('unhandledRejection', unhandled)
  const settled = await Promise.allSettled([
    cache.moveAgent('d', { before_id: 'a' }),
    cache.moveAgent('c', { before_id: 'd' }),
    cache.moveAgent('a', { after_id: 'b' }),
  ])
  await new Promise((resolve) => setTimeout(resolve, 20))
  process.off('unhandledRejection', unhandled)
  expect(settled.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
  expect(bodies).toEqual([
    ['d', { before_id: 'a' }],
    ['c', { before_id: 'd' }],
    ['a', { after_id: 'b' }],
  ])
  expect([...new Set(seen)]).toEqual(['dabc', 'cdab', 'cdba', 'dbca'])
  expect(unhandled).not.toHaveBeenCalled()
})

test('a file of another schema keeps its drafts, and a silent bridge is an error after 5 seconds', async () => {
  await using workspace = await createScriptedWorkspace({})
  const { file } = workspace
  const write = (collection: string, version: number, replace = false) =>
    file.cacheRequest('', { kind: 'write', collection, version, put: [{ id: 'x' }], remove: [], replace })
  await write('pages', 2)
  await write('drafts', 2)
  await expect(workspace.cache.hydrate()).rejects.toThrow('The cached drafts belong to another version')
  expect(workspace.cache.pages.size).toBe(0)

  await write('drafts', 1, true)
  file.before = () => new Promise(() => undefined)
  vi.useFakeTimers()
  try {
    const save = workspace.cache.saveDraft(draft({ text: 'typed' }))
    const outcome = expect(save).rejects.toThrow('did not answer in time (load drafts)')
    await vi.advanceTimersByTimeAsync(5000)
    await outcome
  } finally {
    vi.useRealTimers()
  }
  file.before = async () => undefined
  await workspace.cache.saveDraft(draft({ text: 'typed' }))
  expect(await file.rows('drafts')).toHaveLength(2)
})

test('a save that is refused leaves the screen, unless a newer one of the row has replaced it', async () => {
  await using workspace = await createScriptedWorkspace({})
  const { cache, file } = workspace
  await cache.hydrate()
  for (const id of ['a', 'b']) cache.unfinished.set(id, 'sent')
  await cache.savePanelWidth('inspector', 400)
  const widths: (number | null | undefined)[] = []
  followRows(cache.panelWidths, () => widths.push(cache.panelWidths.toArray[0]?.inspector))
  const asked: string[] = []
  file.before = async ({ collection }) => {
    asked.push(collection)
    throw new Error('disk full')
  }
  const refused = [cache.savePanelWidth('inspector', 500), cache.savePanelWidth('inspector', 600)]
  for (const save of refused) await expect(save).rejects.toThrow('disk full')
  expect(widths).toEqual([500, 600, 400])

  // What a person has written stays, and is stored as soon as there is room. What they have sent goes then.
  await expect(cache.saveInstructionsDraft('a', 'typed', '1')).rejects.toThrow('disk full')
  expect(cache.instructionsDrafts.get('a')?.text).toBe('typed')
  for (const id of ['a', 'b']) cache.unfinished.delete(id)
  await vi.waitFor(() => expect(asked.filter((name) => name === 'unfinished')).toHaveLength(2))
  expect(cache.unfinished.get('a')).toBeUndefined()
  file.before = async () => undefined
  cache.unfinished.set('b', 'begun anew')
  await vi.waitFor(async () => expect(await file.rows('instruction-drafts')).toHaveLength(1))
  const restarted = await workspace.restart()
  await restarted.hydrate()
  expect(['a', 'b'].map(restarted.unfinished.get)).toEqual([undefined, 'begun anew'])
})

test('a draft is stored while the rows of other collections are still on their way, and its saves stay in order', async () => {
  await using workspace = await createScriptedWorkspace({})
  const { cache, file } = workspace
  await cache.hydrate()
  const page = Promise.withResolvers<void>()
  let drafts = 0
  file.before = async ({ kind, collection }) => {
    if (kind === 'write' && collection === 'pages') await page.promise
    // The first takes longer than the others.
    if (kind === 'write' && collection === 'drafts' && drafts++ === 0) await new Promise((done) => setTimeout(done, 20))
  }
  const pageSave = cache.savePage('a', { selected_agent: null, agents: [] })
  const first = cache.saveDraft(draft({ text: 'One' }))
  await vi.waitFor(() => expect(drafts).toBe(1))
  await Promise.all([first, ...['Two', 'Sent'].map((text) => cache.saveDraft(draft({ text })))])
  expect(await file.rows('drafts')).toMatchObject([{ text: 'Sent' }])
  // What was changed again before its turn came is not written.
  expect(drafts).toBe(2)
  page.resolve()
  await pageSave
})

test('what was begun is there after a restart, unless it was sent or half a year has passed', async () => {
  await using workspace = await createScriptedWorkspace({})
  const { unfinished } = workspace.cache
  // Sent at once, before the stored rows are read.
  unfinished.set('c', 'sent')
  unfinished.delete('c')
  await workspace.cache.hydrate()
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 200 * 24 * 60 * 60 * 1000)
  unfinished.set('a', 'old')
  clock.mockRestore()
  unfinished.set('b', 'new')
  const cache = await workspace.restart()
  await cache.hydrate()
  expect(['a', 'b', 'c'].map(cache.unfinished.get)).toEqual([undefined, 'new', undefined])
})

test('files that are still uploading live in memory beside the stored draft', async () => {
  await using workspace = await createScriptedWorkspace({})
  const { cache } = workspace
  await cache.hydrate()
  const attachment = (id: string, status: AttachmentDraft['status'], more: Partial<AttachmentDraft> = {}) => ({
    id,
    fileName: `${id}.txt`,
    mimeType: 'text/plain',
    byteSize: 1,
    status,
    ...more,
  })
  const attachments = [
    attachment('up', 'uploading', { file: new File(['x'], 'up.txt') }),
    attachment('done', 'ready', { attachmentId: 'attachment_1', file: new File(['x'], 'done.txt') }),
  ]
  const changed = vi.fn()
  cache.subscribeDraftAttachments(changed)
  await cache.saveDraft(draft({ text: 'See these', attachments }))
  expect(cache.getDraft('["a","main"]')?.attachments).toBe(attachments)
  expect(changed).toHaveBeenCalledTimes(1)
  await cache.saveDraft(draft({ text: 'See these files' }))

  const again = await workspace.restart()
  await again.hydrate()
  expect(again.getDraft('["a","main"]')).toMatchObject({
    text: 'See these files',
    attachments: [attachment('done', 'ready', { attachmentId: 'attachment_1' })],
  })
  const first = { status: 'refused', text: 'First words', key: 'key' } as const
  await again.retainFirstMessage('a', 'main', first, 'user_1')
  expect(again.getDraft('["a","main"]')).toMatchObject({ text: 'See these files\n\nFirst words', operation: null })
  await again.retainFirstMessage('a', 'main', { ...first, status: 'waiting' }, 'user_1')
  await again.retainFirstMessage('a', 'main', first, 'user_1')
  expect(again.getDraft('["a","main"]')).toMatchObject({
    text: 'See these files\n\nFirst words',
    operation: { organizationId: 'org_1', text: 'First words', key: 'key', requesterUserId: 'user_1' },
  })
})

test('warming goes two agents at a time and once for each', async () => {
  let running = 0
  let most = 0
  await using workspace = await createScriptedWorkspace({
    'GET /agents/page': async (query) => {
      most = Math.max(most, ++running)
      await new Promise((resolve) => setTimeout(resolve, 5))
      running--
      if (query.get('agent') === 'c') return new Refusal(503)
      return { selected_agent: agent(query.get('agent')!), agents: [] }
    },
  })
  const { cache, log } = workspace
  await cache.hydrate()
  const ids = ['a', 'b', 'c', 'd', 'e']
  const both = await Promise.all([cache.warm(ids, { history: false }), cache.warm(['d', 'e'], { history: false })])
  expect(both).toEqual([
    ['a', 'b', 'd', 'e'],
    ['d', 'e'],
  ])
  expect(most).toBe(2)
  expect(log.filter((route) => route === 'GET /agents/page')).toHaveLength(5)
  expect(cache.pages.get('e')?.value.selected_agent?.id).toBe('e')
})

test('instructions are saved against the version that they were written for', async () => {
  const settings = { can_manage: true, version: '4', instructions: 'Old' }
  const bodies: unknown[] = []
  await using workspace = await createScriptedWorkspace({
    'GET /agents/a/orlet/settings': () => settings,
    'PATCH /agents/a/orlet/settings': (_, body) => {
      bodies.push(body)
      return bodies.length === 1 ? new Refusal(409) : { ...settings, version: '5', instructions: 'New' }
    },
  })
  const { cache } = workspace
  const rows = cache.settings('a')
  followRows(rows, () => undefined)
  await rows.preload()
  const save = (expectedVersion: string) =>
    rows
      .update('a', { metadata: { expectedVersion } }, (row) => {
        row.value.instructions = 'New'
      })
      .when('settled')
  await expect(save('3')).rejects.toMatchObject({ status: 409 })
  expect(rows.get('a')?.value.instructions).toBe('Old')
  await save('4')
  expect(rows.get('a')?.value).toEqual({ can_manage: true, version: '5', instructions: 'New' })
  expect(bodies).toEqual(['3', '4'].map((expected_version) => ({ expected_version, instructions: 'New' })))
})

test('a list of computers that was read before a change does not undo the change', async () => {
  const device = (version: number) => ({
    id: 'd',
    name: 'Desk',
    control_delivery_policy: { restricted: false, version },
  })
  let read = { devices: [device(1)] }
  await using workspace = await createScriptedWorkspace({
    'GET /devices': () => read,
    'POST /devices/d/control_delivery_policy': () => ({ device: device(3) }),
  })
  const { cache } = workspace
  const registry = cache.devices()
  const policy = () => registry.collection.get('registry')?.value?.[0]?.control_delivery_policy?.version
  await registry.collection.preload()
  await registry.controlDeliveryPolicy('d', { restricted: false, version: 1 })
  expect(policy()).toBe(3)
  read = { devices: [device(2)] }
  await registry.collection.utils.refetch({ throwOnError: true })
  expect(policy()).toBe(3)
  workspace.routes['GET /devices'] = () => new Refusal(403)
  await registry.collection.utils.refetch({ throwOnError: true })
  expect(registry.collection.get('registry')?.value).toBeNull()
  await cache.dispose()
  await expect(registry.rename('d', 'Desk')).rejects.toThrow('Sign-in changed')
})

test('a list that nobody follows is read when it is asked for, and shows what is changed', async () => {
  const routine = (id: string): RoutinesPage['routines'][number] => ({
    id,
    name: id,
    managed: false,
    enabled: true,
    schedule_label: 'Every night',
  })
  const file = { id: 'file', filename: 'refunds.csv', created_at: '2026-05-14T08:00:00Z' }
  await using workspace = await createScriptedWorkspace({
    'GET /agents/a/orlet/library': () => ({ items: [file] }),
    'GET /agents/a/orlet/routines': (query) =>
      query.has('cursor') ? { routines: [routine('more')] } : { routines: [routine('made')], next_cursor: '2' },
    'GET /devices/d/grants': () => ({
      grants: [],
      active_grants: [],
      agent_choices: [{ id: 'a', principal_id: 'me' }],
    }),
  })
  const { cache } = workspace
  const { library, routines, ...panel } = cache.inspector('a')
  await panel.loadLibrary()
  expect(library.toArray).toMatchObject([{ value: { items: [{ id: 'file' }] } }])

  await panel.replaceRoutines({ routines: [routine('made')] })
  expect(routines.toArray[0]?.value.routines[0]).toEqual(routine('made'))
  await panel.loadRoutines('2')
  expect(routines.toArray).toMatchObject([{ value: { routines: [{ id: 'made' }, { id: 'more' }] } }])

  const grants = cache.deviceGrants('d')
  await grants.refresh()
  expect(grants.collection.toArray).toMatchObject([{ value: { agent_choices: [{ id: 'a' }] } }])
})

test('a list that nobody looks at any more is not read again', async () => {
  await using workspace = await createScriptedWorkspace({
    'GET /agents/a/orlet/settings': () => ({ can_manage: true, version: '1', instructions: '' }),
  })
  const { queryClient, settings } = workspace.cache
  const isFollowed = () =>
    queryClient.getQueryCache().findAll({ queryKey: ['agent-settings'], type: 'active' }).length > 0
  const leave = followRows<Row>(settings('a'), () => undefined)
  await settings('a').preload()
  expect(isFollowed()).toBe(true)
  leave()
  expect(isFollowed()).toBe(false)
})

test('500 agents and a conversation of 80 messages take 150 ms of the page at most', async () => {
  const ids = Array.from({ length: 500 }, (_, index) => `agent_${index}`)
  await using workspace = await createScriptedWorkspace({
    'GET /agents/page/roster': () => ({
      agents: ids.map((id) => agent(id, { persona: { description: 'x'.repeat(600) } })),
      pagination: {},
    }),
  })
  await workspace.cache.hydrate()
  await workspace.cache.saveConversation('agent_1', conversation(80, 'x'.repeat(2500)))
  await vi.waitFor(async () => expect(await workspace.file.rows('agents')).toHaveLength(500))
  workspace.routes['GET /agents/page/roster'] = () => new Promise(() => undefined)
  const times: number[] = []
  for (let round = 0; round < 5; round++) {
    const cache = await workspace.restart()
    const start = process.threadCpuUsage()
    const roster = Promise.withResolvers<void>()
    followRows(cache.roster, () => {
      if (cache.roster.toArray.length === 500) roster.resolve()
    })
    await cache.hydrate()
    expect(cache.conversations.get('["agent_1","main"]')?.value.messages).toHaveLength(80)
    await roster.promise
    const { user, system } = process.threadCpuUsage(start)
    times.push((user + system) / 1000)
  }
  expect(Math.min(...times)).toBeLessThan(150)
})
