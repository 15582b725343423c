import { expect, onTestFinished, test, vi } from 'vitest'
import { pause } from '#shared/clock.ts'
import { conversationKey } from '#shared/keys.ts'
import { createScriptedService, lineCut, message, type Script } from './testing/scripted-service.ts'
import type { WorkspaceController, WorkspaceControllerOptions } from './types.ts'

type Service = ReturnType<typeof createScriptedService>

async function open(service: Service, options?: WorkspaceControllerOptions): Promise<WorkspaceController> {
  const workspace = service.createPage(options)
  onTestFinished(() => workspace.dispose())
  await workspace.start()
  return workspace
}

const once = (on: string, does: Script): Script => {
  let isDone = false
  return (request, answer) => {
    if (isDone || !`${request.method} ${request.path}`.includes(on)) return undefined
    isDone = true
    return does(request, answer)
  }
}

/** The message has perhaps arrived, and the service does not say so now. */
const unconfirmed: Script = ({ path }) => {
  if (path.includes('/inputs')) lineCut()
  return path.includes('/input_delivery') ? { status: 429, body: { error: 'Odd.' } } : undefined
}

const textsOf = (service: Service, agentId: string) =>
  service.conversations.get(agentId)!.flatMap(({ role, text }) => (role === 'user' ? text : []))

test('a message whose answer was lost goes on after the person left, and after a reload, and arrives once', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  await workspace.selectAgent('agent_a')

  service.play(once('/inputs', (_, answer) => (answer(), lineCut())))
  workspace.setText('First')
  const left = workspace.send()
  expect(workspace.getSnapshot()).toMatchObject({ text: '', sending: true, held: null })
  void workspace.selectAgent('agent_b')
  expect(await left).toBe(false)
  expect(workspace.getSnapshot()).toMatchObject({ pendingOperation: false, sending: false })
  await workspace.selectAgent('agent_a')
  await vi.waitFor(() => expect(workspace.getSnapshot().pendingOperation).toBe(false))

  // The service cannot be reached any more, and the page goes.
  const isSend = ({ path }: { path: string }) => path.includes('/inputs') || path.includes('/input_delivery')
  service.play((request) => (isSend(request) ? lineCut() : undefined))
  workspace.setText('Second')
  void workspace.send()
  await vi.waitFor(() => expect(service.requests.at(-1)).toContain('input_delivery'))
  await workspace.dispose()
  service.play(null)
  service.requests.length = 0
  const next = await open(service)
  await vi.waitFor(() =>
    expect(next.getSnapshot()).toMatchObject({ pendingOperation: false, pending: false, text: '' }),
  )

  expect(service.requests.find((request) => request.includes('/input'))).toContain('input_delivery')
  expect(textsOf(service, 'agent_a')).toEqual(['First', 'Second'])
  await vi.waitFor(() => {
    const shown = next.getSnapshot().conversation!.messages.filter(({ role }) => role === 'user')
    expect(shown.map(({ text }) => text)).toEqual(['First', 'Second'])
  })
})

test.each([
  { status: 400, isLostFirst: false },
  { status: 403, isLostFirst: false },
  { status: 429, isLostFirst: false },
  { status: 415, isLostFirst: true },
  { status: 422, isLostFirst: true },
  { status: 409, isLostFirst: true },
])('a message that is refused returns to the composer, ahead of newer text (%j)', async ({ status, isLostFirst }) => {
  const service = createScriptedService()
  const workspace = await open(service)
  let sends = 0
  service.play(({ path }) => {
    if (!path.includes('/inputs')) return undefined
    if (++sends === 1 && isLostFirst) return lineCut()
    return { status, body: { error: 'Too long.', code: 'personal_plan_unavailable' } }
  })
  workspace.setText('Old')
  const sending = workspace.send()
  workspace.setText('New')
  expect(await sending).toBe(false)
  expect(workspace.getSnapshot()).toMatchObject({ text: 'Old\n\nNew', error: 'Too long.', held: null, pending: false })
  expect(workspace.getSnapshot().planRejection).toEqual(status === 409 ? expect.anything() : null)
  await vi.waitFor(() => expect(service.stored('drafts')).toMatchObject([{ text: 'Old\n\nNew', operation: null }]))
})

test('a message without a certain outcome is held, locks the composer, and is sent again under its key', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  service.play(unconfirmed)
  workspace.setText('Keep me')
  await workspace.send()
  service.play(null)
  expect(workspace.getSnapshot()).toMatchObject({ held: { text: 'Keep me' }, text: '', error: 'Odd.' })
  workspace.setText('Ignored')
  expect(workspace.getSnapshot().text).toBe('')
  await expect(workspace.send('Another')).rejects.toThrow('Finish confirming the pending message')
  await expect(workspace.selectConversation('main', 'A result')).resolves.toBeUndefined()
  await vi.waitFor(() => expect(workspace.getSnapshot().pendingOperation).toBe(false))
  expect(textsOf(service, 'agent_a')).toEqual(['Keep me'])
})

test('what was written before the page stood is kept also behind a held message, and is not sent with it', async () => {
  const service = createScriptedService()
  const first = await open(service)
  service.play(unconfirmed)
  first.setText('Held')
  await first.send()
  expect(first.writeDraft(conversationKey('agent_a'), (text) => `${text}Early`)).toBe(true)
  expect(first.writeDraft(conversationKey('agent_b'), (text) => `${text}For B`)).toBe(false)
  await first.dispose()
  service.play(null)
  const workspace = await open(service)
  await vi.waitFor(() => expect(workspace.getSnapshot()).toMatchObject({ pendingOperation: false, text: 'Early' }))
  expect(textsOf(service, 'agent_a')).toEqual(['Held'])
  await workspace.selectAgent('agent_b')
  expect(workspace.getSnapshot().text).toBe('For B')
})

test('a full disk neither doubles a message nor takes away what was written', async () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warned.mockRestore())
  const service = createScriptedService()
  const workspace = await open(service)
  service.play((request, answer) => {
    if (request.path.includes('/inputs')) answer()
    return unconfirmed(request, answer)
  })
  workspace.setText('Once')
  await workspace.send()
  service.play(null)
  service.fillDisk(true)
  await workspace.send()
  expect(workspace.getSnapshot()).toMatchObject({ held: { text: 'Once' }, text: '', error: 'The disk is full.' })
  await workspace.selectAgent('agent_b')
  workspace.setText('Kept')
  await workspace.selectAgent('agent_a')
  service.fillDisk(false)
  await workspace.selectAgent('agent_b')
  expect(workspace.getSnapshot().text).toBe('Kept')
  expect(service.stored('drafts')).toContainEqual(expect.objectContaining({ agentId: 'agent_b', text: 'Kept' }))
  await workspace.selectAgent('agent_a')
  await vi.waitFor(() => expect(workspace.getSnapshot().pendingOperation).toBe(false))
  expect(textsOf(service, 'agent_a')).toEqual(['Once'])
})

test.each([
  { name: 'at first', isLater: false },
  { name: 'for a while', isLater: true },
])('drafts that cannot be read $name are not lost, nor is what is written meanwhile', async ({ isLater }) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warned.mockRestore())
  const service = createScriptedService()
  const first = await open(service)
  first.setText('Kept')
  await first.selectAgent('agent_b')
  first.setText('For B')
  await first.selectAgent('agent_a')
  await first.dispose()

  service.fillDisk(true)
  const idle = Promise.withResolvers<void>()
  const workspace = service.createPage({ whenIdle: () => idle.promise })
  onTestFinished(() => workspace.dispose())
  void workspace.start()
  await vi.waitFor(() => expect(workspace.getSnapshot()).toMatchObject({ conversation: expect.anything(), text: '' }))
  workspace.setText('New')
  if (isLater) {
    idle.resolve()
    await vi.advanceTimersByTimeAsync(4000)
    await workspace.selectAgent('agent_b')
    workspace.setText('More for B')
    await workspace.selectAgent('agent_a')
    expect(workspace.getSnapshot().text).toBe('New')
  }
  service.fillDisk(false)
  idle.resolve()
  await vi.advanceTimersByTimeAsync(5000)
  await vi.waitFor(() => expect(workspace.getSnapshot().text).toBe('Kept\n\nNew'))
  await vi.waitFor(() => expect(service.stored('drafts')).toMatchObject([{ text: 'Kept\n\nNew' }, {}]))
  await workspace.selectAgent('agent_b')
  expect(workspace.getSnapshot().text).toBe(isLater ? 'For B\n\nMore for B' : 'For B')
})

test('a damaged cache that has taken a draft with it says so once', async () => {
  const service = createScriptedService()
  const first = await open(service)
  await first.dispose()
  await service.persistence('["user_1","org_1"]').write('lost-text', 1, { put: [{ id: 'lost' }] })
  const workspace = await open(service)
  expect(workspace.getSnapshot().error).toContain('damaged')
  await workspace.dispose()
  expect((await open(service)).getSnapshot().error).toBeNull()
})

test('a file that has finished its upload stays so, also while another message is held', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  service.play(unconfirmed)
  workspace.setText('Held')
  const sending = workspace.send()
  const file = { id: 'file', fileName: 'a.txt', mimeType: 'text/plain', byteSize: 1, status: 'uploading' } as const
  workspace.setComposer('agent_a', (values) => ({ ...values, attachments: [file] }))
  await sending
  expect(workspace.getSnapshot().held).toMatchObject({ text: 'Held' })
  workspace.setComposer('agent_a', (values) => ({
    ...values,
    text: 'Ignored',
    attachments: [
      { ...file, status: 'ready', attachmentId: 'stored' },
      { ...file, id: 'ignored' },
    ],
  }))
  expect(workspace.getSnapshot()).toMatchObject({ text: '', attachments: [{ id: 'file', status: 'ready' }] })
  expect(workspace.getSnapshot().attachments).toHaveLength(1)
})

test('nothing can be sent while a held message is confirmed, also once its agent is read', async () => {
  const service = createScriptedService()
  const first = await open(service)
  service.play(unconfirmed)
  first.setText('Held')
  await first.send()
  await first.dispose()
  const confirmed = Promise.withResolvers<void>()
  service.play(({ path }, answer) => (path.includes('/input') ? confirmed.promise.then(answer) : undefined))
  const workspace = await open(service)
  expect(workspace.getSnapshot()).toMatchObject({ sending: true, pending: true })
  workspace.setText('Next')
  confirmed.resolve()
  await vi.waitFor(() => expect(workspace.getSnapshot().pending).toBe(false))
  await workspace.send()
  expect(textsOf(service, 'agent_a')).toEqual(['Held', 'Next'])
})

test('while a message waits for the agent, nothing overtakes it but the wish to stop', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  const taken = Promise.withResolvers<void>()
  service.play(once('/inputs', (_, answer) => taken.promise.then(answer)))
  workspace.setText('Waiting')
  const sending = workspace.send()
  await vi.waitFor(() => expect(service.requests.at(-1)).toContain('/inputs'))
  workspace.setText('Next')
  expect(await workspace.send()).toBe(false)
  expect(workspace.getSnapshot().text).toBe('Next')
  workspace.setText('/stop')
  service.play(once('/inputs', () => ({ status: 500 })))
  const stopping = workspace.send()
  workspace.setText('Next')
  expect(await stopping).toBe(false)
  expect(workspace.getSnapshot()).toMatchObject({ text: 'Next', error: expect.any(String) })
  workspace.setText('/stop')
  expect(await workspace.send()).toBe(true)
  expect(workspace.getSnapshot()).toMatchObject({ text: '', sending: true })
  taken.resolve()
  expect(await sending).toBe(true)
  expect(textsOf(service, 'agent_a')).toEqual(['/stop', 'Waiting'])
})

test('a message that is sent while its agent is being read waits for it', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  const read = Promise.withResolvers<void>()
  await workspace.getSnapshot().data!.forgetAgent('agent_b')
  service.play(once('agent=agent_b', (_, answer) => read.promise.then(answer)))
  void workspace.selectAgent('agent_b')
  expect(workspace.getSnapshot().pending).toBe(true)
  const sent = workspace.send('Hello')
  read.resolve()
  expect(await sent).toBe(true)
  expect(textsOf(service, 'agent_b')).toEqual(['Hello'])
})

test('a message goes out although the person opens another conversation at once', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  await workspace.selectAgent('agent_a')
  const sent = workspace.send('Hello')
  void workspace.selectAgent('agent_b')
  expect(await sent).toBe(true)
  expect(textsOf(service, 'agent_a')).toEqual(['Hello'])
  await workspace.selectAgent('agent_a')
  expect(workspace.getSnapshot()).toMatchObject({ text: '', held: null })
})

test('the part of a reply that has come is there again after a look at another agent, also offline', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  await workspace.selectAgent('agent_a')
  const lastText = () => workspace.getSnapshot().conversation?.messages.at(-1)?.text
  service.emit('agent_a', 'delta', { run_id: 'run_1', seq: 1, delta_text: 'The ferry leaves' })
  await vi.waitFor(() => expect(lastText()).toBe('The ferry leaves'))
  service.play(lineCut)
  await workspace.selectAgent('agent_b')
  await workspace.selectAgent('agent_a')
  expect(lastText()).toBe('The ferry leaves')
})

test('messages that were written offline arrive while the person is with another agent, or are given back', async () => {
  const service = createScriptedService(['agent_a', 'agent_b', 'agent_c'])
  const workspace = await open(service)
  service.play(({ path }) => (path.includes('/input') ? lineCut() : undefined))
  for (const agentId of ['agent_a', 'agent_b']) {
    await workspace.selectAgent(agentId)
    workspace.setText(`For ${agentId}`)
    void workspace.send()
    await vi.waitFor(() => expect(service.requests.at(-1)).toContain('/input'))
  }
  await workspace.selectAgent('agent_c')
  service.play(({ method, path }) =>
    method === 'POST' && path.includes('agent_b/orlet/inputs') ? { status: 422 } : undefined,
  )
  const { data } = workspace.getSnapshot()
  await vi.waitFor(() => {
    expect(data!.getDraft(conversationKey('agent_a'))).toMatchObject({ text: '', operation: null })
    expect(data!.getDraft(conversationKey('agent_b'))).toMatchObject({ text: 'For agent_b', operation: null })
  })
  expect([textsOf(service, 'agent_a'), textsOf(service, 'agent_b')]).toEqual([['For agent_a'], []])
})

test('a held message outlasts a service that does not show its agent for a moment', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  service.play(unconfirmed)
  workspace.setText('Keep me')
  await workspace.send()
  service.play(once('agent=agent_a', () => ({ status: 200, body: { selected_agent: null, agents: [] } })))
  await workspace.selectAgent('agent_a')
  expect(workspace.getSnapshot()).toMatchObject({ conversation: null, pending: false })
  await workspace.selectAgent('agent_b')
  await workspace.selectAgent('agent_a')
  await vi.waitFor(() => expect(textsOf(service, 'agent_a')).toEqual(['Keep me']))
})

test('a held message goes on as soon as the event stream says that the agent takes messages again', async () => {
  const service = createScriptedService()
  const first = await open(service)
  service.play(unconfirmed)
  first.setText('Keep me')
  await first.send()
  await first.dispose()
  const closed = { ...service.record('agent_a'), can_send: false, can_queue_input: false }
  service.play(({ path }) => (path.includes('/orlet?') ? { status: 200, body: closed } : undefined))
  for (const row of service.stored('conversations')) Object.assign(row, { value: closed })
  const workspace = await open(service)
  expect(workspace.getSnapshot()).toMatchObject({ held: { text: 'Keep me' }, sending: false })
  service.emit('agent_a', 'snapshot', service.record('agent_a'))
  await vi.waitFor(() => expect(textsOf(service, 'agent_a')).toEqual(['Keep me']))
})

test.each(['read', 'stream'])('a thread that is gone gives way to the main conversation (%s)', async (teller) => {
  const service = createScriptedService()
  const workspace = await open(service)
  await workspace.selectAgent('agent_a', { conversationId: 'thread_1' })
  service.play(({ path }) => (path.includes('conversation_id=thread_1') ? { status: 404 } : undefined))
  workspace.setText('Half a thought')
  // The person looks at something else meanwhile.
  workspace.setStoreOpen(true)
  if (teller === 'read') await workspace.refresh()
  else service.emit('agent_a', 'error', { code: 'unauthorized', message: 'Agent access is no longer authorized.' })
  await vi.waitFor(() =>
    expect(workspace.getSnapshot()).toMatchObject({ conversationId: 'main', text: 'Half a thought' }),
  )
  expect(workspace.getSnapshot()).toMatchObject({
    pending: false,
    error: expect.stringContaining('This thread was deleted.'),
    page: { selected_agent: { id: 'agent_a' } },
    storeOpen: true,
  })
})

test('a thread that the service misses for a moment stays open, with what was written there', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  await workspace.selectAgent('agent_a', { conversationId: 'thread_1' })
  workspace.setText('Half a thought')
  service.play(once('conversation_id=thread_1', () => ({ status: 404 })))
  await workspace.refresh()
  await vi.waitFor(() =>
    expect(workspace.getSnapshot()).toMatchObject({ conversationId: 'thread_1', text: 'Half a thought', error: null }),
  )
})

test('an unconfirmed message comes along from a thread that is gone', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  await workspace.selectAgent('agent_a', { conversationId: 'thread_1' })
  service.play(unconfirmed)
  workspace.setText('Keep me')
  await workspace.send()
  expect(workspace.getSnapshot()).toMatchObject({ text: '', held: { text: 'Keep me' } })
  service.play(({ path, body }) => (`${path} ${body}`.includes('thread_1') ? { status: 404 } : undefined))
  await workspace.refresh()
  await vi.waitFor(() => expect(workspace.getSnapshot()).toMatchObject({ conversationId: 'main', text: 'Keep me' }))
  await vi.waitFor(() =>
    expect(service.stored('drafts')).toContainEqual(
      expect.objectContaining({ conversationId: 'thread_1', operation: null }),
    ),
  )
})

test('a message to a thread that is deleted before it arrives comes back in the main conversation, once', async () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  onTestFinished(() => warned.mockRestore())
  const service = createScriptedService()
  const workspace = await open(service)
  service.play(({ path }) => (path.includes('/input') ? lineCut() : undefined))
  for (const thread of ['thread_1', 'thread_2']) {
    await workspace.selectAgent('agent_a', { conversationId: thread })
    workspace.setText(`To ${thread}`)
    void workspace.send()
    await vi.waitFor(() => expect(service.requests.at(-1)).toContain('/input'))
    workspace.setText('and more')
  }
  await workspace.selectAgent('agent_b')
  service.fillDisk(true)
  service.play(({ path, body }) => (/thread_[12]/.test(`${path} ${body}`) ? { status: 404 } : undefined))
  const { data } = workspace.getSnapshot()
  await vi.waitFor(() => {
    for (const thread of ['thread_1', 'thread_2'])
      expect(data!.getDraft(conversationKey('agent_a', thread))).toMatchObject({ operation: null })
  })
  expect(workspace.getSnapshot()).toMatchObject({ text: '', error: null })
  service.fillDisk(false)
  await workspace.selectAgent('agent_a', { conversationId: 'main' })
  expect(workspace.getSnapshot()).toMatchObject({
    text: expect.stringMatching(/^To thread_.\n\nand more\n\nTo thread_.\n\nand more$/) as string,
    error: 'A thread was deleted before your message to it arrived. The message is here now.',
  })
})

test('what was begun in a thread that is deleted later comes back in the main conversation, once', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  for (const thread of ['thread_1', 'thread_2']) {
    await workspace.selectAgent('agent_a', { conversationId: thread })
    workspace.setText(`Begun in ${thread}`)
  }
  await workspace.selectAgent('agent_a', { conversationId: 'main' })
  await workspace.dispose()
  service.play(({ path }) => (path.includes('thread_1') ? { status: 404 } : undefined))
  service.requests.length = 0
  const next = await open(service)
  await vi.waitFor(() =>
    expect(next.getSnapshot()).toMatchObject({
      conversationId: 'main',
      text: 'Begun in thread_1',
      error: expect.stringContaining('This thread was deleted.') as string,
    }),
  )
  await next.selectAgent('agent_b')
  await next.selectAgent('agent_a')
  // Once for each visit.
  const looks = () => service.requests.filter((request) => request.includes('thread_2')).length
  await vi.waitFor(() => expect(looks()).toBe(2))
  next.setMissionControlOpen(true)
  await pause(20)
  expect(looks()).toBe(2)
  expect(next.getSnapshot()).toMatchObject({ text: 'Begun in thread_1', error: null })
  expect(next.getSnapshot().data!.getDraft(conversationKey('agent_a', 'thread_2'))?.text).toBe('Begun in thread_2')
})

test('late answers of an agent that was left change nothing', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  // Its composer is open at once only when its page is known.
  await vi.waitFor(() => expect(workspace.getSnapshot().data?.pages.has('agent_b')).toBe(true))
  const late = Promise.withResolvers<void>()
  service.play(once('agent=agent_b', async (_, answer) => (await late.promise, answer())))
  const left = workspace.selectAgent('agent_b')
  workspace.setText('For B')
  await workspace.selectAgent('agent_a')
  workspace.setText('For A')
  late.resolve()
  await left
  expect(workspace.getSnapshot()).toMatchObject({
    page: { selected_agent: { id: 'agent_a' } },
    conversation: { messages: [{ text: 'Hello from agent_a' }] },
    text: 'For A',
  })
  await workspace.selectAgent('agent_b')
  expect(workspace.getSnapshot().text).toBe('For B')
  workspace.goBack()
  await vi.waitFor(() => expect(workspace.getSnapshot().text).toBe('For A'))
})

test('what happens before all stored rows are read is made good afterwards', async () => {
  const service = createScriptedService()
  const first = await open(service)
  await vi.waitFor(() => expect(service.stored('conversations')).toHaveLength(2))
  await vi.waitFor(() => expect(service.stored('agents')).toHaveLength(2))
  await first.dispose()

  // Without a network, the person chooses another agent at once.
  service.play(() => lineCut())
  const idle = Promise.withResolvers<void>()
  const offline = service.createPage({ whenIdle: () => idle.promise })
  const started = offline.start()
  await vi.waitFor(() => expect(offline.getSnapshot().data).not.toBeNull())
  const chosen = offline.selectAgent('agent_b')
  idle.resolve()
  await started
  await chosen
  expect(offline.getSnapshot().conversation?.messages).toMatchObject([{ text: 'Hello from agent_b' }])
  await offline.dispose()

  // An agent that was taken away meanwhile is gone before anybody follows the list.
  service.play(null)
  service.agents.delete('agent_b')
  const read = Promise.withResolvers<void>()
  const next = service.createPage({ whenIdle: () => read.promise })
  onTestFinished(() => next.dispose())
  void next.start()
  await vi.waitFor(() => expect(next.getSnapshot().data?.agents.size).toBe(1))
  expect(next.getSnapshot().data?.roster.size).toBe(1)
  read.resolve()
  await vi.waitFor(() => expect(service.stored('conversations')).toMatchObject([{ agentId: 'agent_a' }]))
})

test('a refused agent is forgotten; an expired sign-in keeps the cache', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  await workspace.selectAgent('agent_b')
  await vi.waitFor(() => expect(service.stored('conversations')).toHaveLength(2))
  const refuse =
    (status: number): Script =>
    ({ path }) =>
      path.includes('agent_b') ? { status } : undefined

  service.play(refuse(401))
  await workspace.refresh()
  expect(workspace.getSnapshot()).toMatchObject({ page: { selected_agent: null }, conversation: null })
  service.play(null)
  service.signIn('org_1')
  await vi.waitFor(() => expect(workspace.getSnapshot().conversation?.messages[0]?.text).toBe('Hello from agent_b'))

  // Nor may what was on its way bring the agent back.
  service.play(unconfirmed)
  workspace.setText('Keep me')
  await workspace.send()
  service.play(refuse(403))
  await workspace.refresh()
  // The rest of the page stays: without it nobody could create another agent.
  expect(workspace.getSnapshot()).toMatchObject({
    page: { selected_agent: null, agents: [{ id: 'agent_a' }] },
    text: 'Keep me',
    error: 'Agent access is no longer available.',
  })
  service.emit('agent_b', 'snapshot', service.record('agent_b'))
  await vi.waitFor(() => expect(service.stored('conversations')).toMatchObject([{ agentId: 'agent_a' }]))
  expect(service.stored('pages').some(({ id }) => id === 'agent_b')).toBe(false)
})

test('whoever follows a link to an agent that they may not see keeps their conversation, and reads why', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  await workspace.selectAgent('agent_a')
  workspace.setText('Half a')
  await workspace.selectAgent('agent_of_others')
  expect(workspace.getSnapshot()).toMatchObject({
    page: { selected_agent: { id: 'agent_a' } },
    conversation: { messages: [{ text: 'Hello from agent_a' }] },
    text: 'Half a',
    error: 'Agent access is no longer available.',
  })
})

test('a deleted agent leaves the screen at once, and its cached data when the clean-up succeeds', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  workspace.setText('Draft for a deleted agent')
  service.play(once('/page/roster', () => ({ status: 500 })))
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  await workspace.deleteAgent('agent_a', 1)
  warn.mockRestore()
  expect(workspace.getSnapshot()).toMatchObject({
    page: null,
    text: '',
    deletionCleanupPending: false,
    deletionCleanupError: 'Agent deleted, but its cached data could not be cleared. Retry cleanup.',
  })
  const shown = new Set<string | undefined>()
  workspace.subscribe(() => shown.add(workspace.getSnapshot().page?.selected_agent?.id))
  await Promise.all([workspace.retryDeletionCleanup(), workspace.retryDeletionCleanup()])
  expect(shown).not.toContain('agent_a')
  expect(workspace.getSnapshot()).toMatchObject({
    page: { selected_agent: { id: 'agent_b' } },
    conversation: { messages: [{ text: 'Hello from agent_b' }] },
    deletionCleanupError: null,
  })
  expect(service.stored('drafts').some(({ id }) => id.includes('agent_a'))).toBe(false)
})

test('an agent whose deletion lost its answer is gone as soon as somebody can tell', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  service.play(({ method }, answer) => (method === 'DELETE' && answer(), lineCut()))
  await expect(workspace.deleteAgent('agent_a', 1)).rejects.toThrow()
  service.play(once('DELETE', lineCut))
  await workspace.deleteAgent('agent_a', 1)
  expect(workspace.getSnapshot().page?.selected_agent?.id).toBe('agent_b')
})

test('whoever tries again to delete a changed agent means it as it is now', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  service.agents.set('agent_a', { ...service.agents.get('agent_a')!, sharing_version: 2 })
  service.play(({ method }) => (method === 'DELETE' ? { status: 409 } : undefined))
  await expect(workspace.deleteAgent('agent_a', 1)).rejects.toThrow()
  expect(workspace.getSnapshot().data?.agents.get('agent_a')?.value.sharing_version).toBe(2)
})

test('a server-chosen agent comes with its draft, and without a network the last choice holds', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  await workspace.selectAgent('agent_a')
  workspace.setText('Not lost')
  await workspace.selectAgent('agent_b')
  await workspace.selectAgent()
  expect(workspace.getSnapshot()).toMatchObject({ page: { selected_agent: { id: 'agent_a' } }, text: 'Not lost' })
  service.play(lineCut)
  await workspace.selectAgent()
  expect(workspace.getSnapshot()).toMatchObject({ conversation: expect.anything(), text: 'Not lost', error: null })
})

test('a workspace without stored rows fills as soon as the service answers', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  onTestFinished(() => warned.mockRestore())
  const service = createScriptedService()
  service.play(lineCut)
  const unreadable = () => Promise.reject(new Error('The disk is full.'))
  const workspace = await open(service, { persistence: () => ({ load: unreadable, write: unreadable }) })
  await vi.waitFor(() => expect(workspace.getSnapshot()).toMatchObject({ page: null, error: expect.any(String) }))
  service.play(null)
  await vi.advanceTimersByTimeAsync(5000)
  await vi.waitFor(() => expect(workspace.getSnapshot().conversation).not.toBeNull())
  expect(workspace.getSnapshot()).toMatchObject({ error: null, me: { id: expect.any(String) } })
  expect(workspace.getSnapshot().data!.agents.size).toBe(2)
})

test('an account that could not be read at the first sign-in is told of once, and read later', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const service = createScriptedService()
  service.play(({ path }) => (path === '/api/v1/me' ? { status: 503 } : undefined))
  const workspace = await open(service)
  await vi.waitFor(() => expect(workspace.getSnapshot().conversation).not.toBeNull())
  await vi.waitFor(() => expect(workspace.getSnapshot()).toMatchObject({ me: null, error: expect.any(String) }))
  await workspace.selectAgent('agent_b')
  expect(workspace.getSnapshot().error).toBeNull()
  for (const _ of [1, 2]) await vi.advanceTimersByTimeAsync(60_000)
  expect(workspace.getSnapshot()).toMatchObject({ me: null, error: null })
  service.play(null)
  await vi.advanceTimersByTimeAsync(60_000)
  await vi.waitFor(() => expect(workspace.getSnapshot()).toMatchObject({ me: { id: 'user_1' }, error: null }))
})

test('an open conversation does not go on telling that the agents are missing', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const service = createScriptedService()
  const roster = Promise.withResolvers<void>()
  service.play(({ path }) => (path.includes('page/roster') ? roster.promise.then(lineCut) : undefined))
  const workspace = await open(service)
  roster.resolve()
  await vi.waitFor(() => expect(workspace.getSnapshot().error).toContain('agents'))
  service.play(null)
  await vi.advanceTimersByTimeAsync(5000)
  await vi.waitFor(() => expect(workspace.getSnapshot().error).toBeNull())
  expect(workspace.getSnapshot().data!.agents.size).toBe(2)
})

test('a service that is back syncs, also while the computer of the open agent still starts', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const service = createScriptedService()
  const workspace = await open(service)
  await vi.waitFor(() => expect(workspace.getSnapshot().conversation).not.toBeNull())
  service.play(lineCut)
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(2000)
    expect(workspace.getSnapshot().stale).toBe(true)
  })
  service.play(({ path }) =>
    path.includes('/orlet') ? { status: 503, body: { error: 'Soon.', code: 'gateway_starting' } } : undefined,
  )
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(2000)
    expect(workspace.getSnapshot().stale).toBe(false)
  })
})

test.each<'dispose' | 'signOut'>(['dispose', 'signOut'])(
  '%s stores the last letters of a long text first',
  async (end) => {
    const service = createScriptedService()
    const workspace = await open(service)
    const text = 'x'.repeat(60_000)
    workspace.setText(text)
    await workspace[end]()
    expect(service.stored('drafts')).toMatchObject([{ text }])
  },
)

test('each session has a workspace of its own', async () => {
  const service = createScriptedService()
  const workspace = await open(service)
  workspace.setText('Secret')
  const old = workspace.getSnapshot().data!
  service.signIn('org_2')
  expect(workspace.getSnapshot()).toMatchObject({ text: '', data: null, page: null, conversation: null, me: null })
  // A sign-out overtakes the sign-in that is still being prepared.
  service.signIn(null)
  service.signIn('org_2')
  await vi.waitFor(() => expect(workspace.getSnapshot().conversation).not.toBeNull())
  expect(old.disposed).toBe(true)
  expect(workspace.getSnapshot()).toMatchObject({ organizationId: 'org_2', text: '', pending: false, error: null })
  service.signIn(null)
  await vi.waitFor(() =>
    expect(workspace.getSnapshot()).toMatchObject({ data: null, session: { state: 'signed_out' } }),
  )
})

test('older messages come page by page, one load at a time, and a failure can be tried again', async () => {
  const service = createScriptedService()
  const texts = Array.from({ length: 8 }, (_, index) => message(`m${index}`, 'assistant', `Text ${index}`))
  service.conversations.set('agent_a', texts)
  const workspace = await open(service)
  const count = () => workspace.getSnapshot().conversation!.messages.length
  expect(count()).toBe(3)
  await Promise.all([workspace.loadOlder(), workspace.loadOlder()])
  expect(count()).toBe(6)
  service.play(once('cursor=', () => ({ status: 500, body: { error: 'Broken.' } })))
  await workspace.loadOlder()
  expect(workspace.getSnapshot()).toMatchObject({ olderError: 'Broken.', loadingOlder: false })
  await workspace.loadOlder()
  expect(workspace.getSnapshot()).toMatchObject({ olderError: null, conversation: { messages: texts } })
})

test('a conversation is read again only when it has changed', async () => {
  const service = createScriptedService(['agent_a', 'agent_b', 'agent_slow'])
  // Too large for the cache.
  service.conversations.set('agent_b', [message('long', 'assistant', 'x'.repeat(600_000))])
  let marker = 1
  const never = new Promise<never>(() => undefined)
  service.play(({ path }) => {
    if (path.includes('agent_slow/orlet?')) return never
    return path.includes('page/activity')
      ? { status: 200, body: { agents: { agent_b: marker, agent_slow: 1 } } }
      : undefined
  })
  let poll = (): void => undefined
  await open(service, {
    syncRuntime: {
      every(callback, ms) {
        if (ms === 30_000) poll = callback
        return () => undefined
      },
    },
  })
  const reads = () => service.requests.filter((request) => request.includes('agent_b/orlet?')).length
  await vi.waitFor(() => expect(reads()).toBe(1))
  const polls = () => service.requests.filter((request) => request.includes('page/activity')).length
  for (marker of [1, 1, 2]) {
    const before = polls()
    poll()
    await vi.waitFor(() => expect(polls()).toBe(before + 1))
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
  expect(reads()).toBe(2)
})

test('a reply is announced once, unless the person sees it', async () => {
  const service = createScriptedService()
  let isForeground = false
  const workspace = await open(service, {
    activityRuntime: { isForeground: () => isForeground, onFocus: () => () => undefined },
  })
  await workspace.selectAgent('agent_a')
  const { data } = workspace.getSnapshot()
  await data!.savePreferences(true)
  await vi.waitFor(() => expect(data!.activity.has('agent_a')).toBe(true))

  const reply = (id: string) => {
    service.conversations.get('agent_a')!.push(message(id, 'assistant', `Reply ${id}`))
    service.emit('agent_a', 'snapshot', service.record('agent_a'))
    return vi.waitFor(() => expect(data!.activity.get('agent_a')?.latestMessageId).toBe(id))
  }
  await reply('r1')
  await vi.waitFor(() => expect(data!.activity.get('agent_a')?.deliveredMessageId).toBe('r1'))
  isForeground = true
  await reply('r2')
  expect(data!.activity.get('agent_a')?.readMessageId).toBe('r2')
  const first = { agentId: 'agent_a', messageId: 'r1', title: 'agent_a', body: 'Reply r1' }
  expect(service.sent).toMatchObject([first])

  // Of an answer in several steps, only the last one is announced, at the end.
  isForeground = false
  for (const id of ['r3', 'r4']) {
    service.conversations.get('agent_a')!.push(message(id, 'assistant', `Reply ${id}`))
    service.emit('agent_a', 'snapshot', { ...service.record('agent_a'), has_active_run: true })
    await vi.waitFor(() =>
      expect(data!.conversations.get(conversationKey('agent_a'))?.value.messages.at(-1)?.id).toBe(id),
    )
    await pause(10)
  }
  expect(service.sent).toHaveLength(1)
  service.emit('agent_a', 'run', { run_id: 'run_1', status: 'completed' })
  await vi.waitFor(() => expect(service.sent).toMatchObject([first, { messageId: 'r4', body: 'Reply r4' }]))
})

test('what was said during a long absence is there without a gap', async () => {
  const service = createScriptedService()
  const first = await open(service)
  await vi.waitFor(() => expect(service.stored('conversations')).not.toEqual([]))
  await first.dispose()
  const said = service.conversations.get('agent_a')!
  for (let number = 1; number <= 10; number++) said.push(message(`new_${number}`, 'assistant', `News ${number}`))
  const workspace = await open(service)
  await vi.waitFor(() => expect(workspace.getSnapshot().conversation?.messages).toHaveLength(said.length))
})

test('a reply is announced at the end of its run, also where the marker only counts messages', async () => {
  const service = createScriptedService()
  let isWorking = false
  service.play(({ path }) => {
    const said = service.conversations.get('agent_b')!.length
    if (path.includes('page/activity')) return { status: 200, body: { agents: { agent_b: said } } }
    if (!path.includes('agent_b/orlet?')) return undefined
    return { status: 200, body: { ...service.record('agent_b'), has_active_run: isWorking } }
  })
  let poll = (): void => undefined
  const every = (callback: () => void) => {
    poll = callback
    return () => undefined
  }
  const workspace = await open(service, { syncRuntime: { every } })
  const { data } = workspace.getSnapshot()
  await data!.savePreferences(true)
  await vi.waitFor(() => expect(data!.activity.has('agent_b')).toBe(true))
  service.conversations.get('agent_b')!.push(message('r1', 'assistant', 'Done'))
  isWorking = true
  poll()
  await vi.waitFor(() => expect(data!.conversations.get(conversationKey('agent_b'))?.marker).toBe(2))
  isWorking = false
  poll()
  await vi.waitFor(() => expect(service.sent).toMatchObject([{ agentId: 'agent_b', messageId: 'r1' }]))
})
