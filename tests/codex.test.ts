import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import { localReplyText } from '#shared/local-agents/reply-text.ts'
import type { LocalConversationRecord, LocalEvent } from '#shared/local-agents/records.ts'
import { joinRunningCodex } from '#runtime/local-host/codex/connection.ts'
import { restingHistory } from '#runtime/testing/host-process.ts'
import { buildHouse, call, eventually } from './support/house.ts'
import { processesOf } from './support/processes-of.ts'
import { type CodexPerson, createCodexPerson, obey, prepareCodex } from './support/real-codex.ts'

let obstacle: string | null = null
beforeAll(async () => {
  obstacle = await prepareCodex()
  if (obstacle) console.warn(`Skipped: ${obstacle}`)
}, 300_000)
beforeEach(({ skip }) => {
  if (obstacle) skip(obstacle)
})

async function startConversation({ client, project }: CodexPerson): Promise<LocalConversationRecord> {
  const { models } = await client.request('status', { runtime: 'codex' })
  const runtime = { kind: 'codex', model: models[0]!.id } as const
  const { id: agentId } = await client.request('saveAgent', { name: 'Ada', folder: project, runtime })
  return client.request('createThread', { agentId })
}

const submit = ({ client }: CodexPerson, threadId: string, text: string, attachments: readonly string[] = []) =>
  client.request('submit', { threadId, operationId: randomUUID(), text, attachments })

/** The events of one message, once it has been answered. */
async function say(person: CodexPerson, threadId: string, text: string, attachments?: readonly string[]) {
  const { id } = await submit(person, threadId, text, attachments)
  const { events } = await restingHistory(person.client, threadId)
  return events.filter(({ operationId }) => operationId === id)
}

const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

const toolsOf = (events: readonly LocalEvent[]) =>
  events.flatMap((event) => (event.kind === 'tool' ? [[event.name, event.nativeTool?.status]] : []))

const eventsOf = async ({ client }: CodexPerson, threadId: string, operationId: string) =>
  (await client.request('history', { threadId })).events.filter((event) => event.operationId === operationId)

test('Codex answers, works in the project and sees no secret of ours', async () => {
  const person = await createCodexPerson()
  const { client, project, model } = person
  const skill = join(project, '.agents', 'skills', 'hours')
  await mkdir(skill, { recursive: true })
  await writeFile(join(skill, 'SKILL.md'), '---\nname: hours\ndescription: Says when it closes\n---\nBe brief.')
  const { id, agentId } = await startConversation(person)
  expect(await client.request('commands', { threadId: id })).toContainEqual({
    name: 'hours',
    description: 'Says when it closes',
    source: 'skill',
  })

  const turn = await submit(person, id, 'slowly: one two three four five six seven eight')
  await eventually(async () => expect(localReplyText(await eventsOf(person, id, turn.id))).toMatch(/^one two/))
  expect(localReplyText(await eventsOf(person, id, turn.id))).not.toContain('eight')
  const { operations, events } = await restingHistory(client, id)
  expect(localReplyText(events)).toBe('one two three four five six seven eight')
  expect(operations).toMatchObject([{ status: 'completed', nativeTurnId: expect.any(String) }])
  expect(await client.request('threads', { agentId })).toMatchObject([{ name: operations[0]!.text }])

  const ran = await say(person, id, 'run: env')
  expect(toolsOf(ran)).toEqual([
    ['exec', 'running'],
    ['exec', 'completed'],
  ])
  expect(localReplyText(ran)).toMatch(/^Let me see\.\n\nThe tool said: .*PATH=/)
  expect(localReplyText(ran)).not.toMatch(/sk-not-for-codex|QUILLMAR/)

  const other = (await client.request('status', { runtime: 'codex' })).models[1]!
  await client.request('setCodexModel', { threadId: id, model: other.id })
  const note = join(project, 'note.txt')
  await writeFile(note, 'The door code is 4711.')
  const picture = join(project, 'dot.png')
  await writeFile(picture, Buffer.from(dot, 'base64'))
  const files = await Promise.all([note, picture].map((path) => client.request('importAsset', { path })))
  await say(
    person,
    id,
    'Look at these',
    files.map((file) => file.id),
  )
  expect(JSON.stringify(model.questions.at(-1)!.body)).toMatch(/note\.txt.*data:image\/png/)
  expect(model.questions.at(-1)!.body.model).toBe(other.id)
})

test('a stopped turn ends with its command, and a killed host goes on where it was', async () => {
  const person = await createCodexPerson()
  const { client, project, home, kill, start } = person
  const { id } = await startConversation(person)

  const early = await submit(person, id, 'slowly: one two three four five six seven eight')
  await client.request('stop', { operationId: early.id })
  expect(await eventsOf(person, id, early.id)).toContainEqual(expect.objectContaining({ status: 'interrupted' }))

  // Somebody else may run this test on the same machine.
  const command = `sleep 61.${process.pid}`
  const isRunning = async () => (await processesOf(command)).some((line) => /^\s*\d+ sleep/.test(line))
  const long = await submit(person, id, `run: ${command}`)
  // Codex may tell of a command before it runs, or a moment after.
  await eventually(async () => {
    expect(toolsOf(await eventsOf(person, id, long.id))).toHaveLength(1)
    expect(await isRunning()).toBe(true)
  })
  await client.request('stop', { operationId: long.id })
  expect(await isRunning()).toBe(false)
  const stopped = await eventsOf(person, id, long.id)
  expect(toolsOf(stopped)).toEqual([
    ['exec', 'running'],
    ['exec', 'failed'],
  ])
  expect(stopped.at(-1)).toMatchObject({ status: 'interrupted' })

  const before = await readdir(project)
  const lost = await submit(person, id, `run: ${command}`)
  await eventually(async () => expect(await isRunning()).toBe(true))
  await kill(person.hostProcess)
  await eventually(async () => expect(await isRunning()).toBe(false))
  await start()
  expect((await eventsOf(person, id, lost.id)).at(-1)).toMatchObject({ status: 'interrupted' })
  await say(person, id, 'write: new.txt')
  expect(await readFile(join(project, 'new.txt'), 'utf8')).toBe('written\n')
  await client.request('shutdown')
  await eventually(async () => expect(await processesOf(home)).toEqual([]))
  expect(await readdir(project)).toEqual([...before, 'new.txt'].toSorted())
})

/** A conversation of the person's own, which stays open there. */
async function beginInTerminal({ startOther, project }: CodexPerson) {
  const terminal = await startOther()
  const { thread } = await terminal.call('thread/start', { cwd: project })
  const threadId = (thread as { id: string }).id
  const ended = new Promise<void>((resolve) => {
    terminal.follow(threadId, { notice: ({ method }) => method === 'turn/completed' && resolve() })
  })
  await terminal.call('turn/start', { threadId, input: [{ type: 'text', text: 'My dog is Rex', text_elements: [] }] })
  await ended
  return { terminal, threadId }
}

test('conversations from a terminal are found, continued once they are closed there, and copied', async () => {
  const person = await createCodexPerson()
  const { client, project } = person
  const { terminal, threadId } = await beginInTerminal(person)
  const runtime = { kind: 'codex' } as const
  const { id: agentId } = await client.request('saveAgent', { name: 'Ada', folder: project, runtime })
  const found = { id: threadId, name: 'My dog is Rex', folder: project }
  expect(await client.request('discover', { agentId })).toEqual([found])
  const chosen = { agentId, nativeId: threadId }
  await expect(client.request('adoptNative', chosen)).rejects.toThrow('Close this conversation in its native app first')
  const copy = await client.request('importNative', chosen)
  await terminal.close()

  const adopted = await client.request('adoptNative', chosen)
  expect(adopted).toMatchObject({ nativeId: threadId, name: 'My dog is Rex' })
  expect(await client.request('adoptNative', chosen)).toEqual(adopted)
  expect(await client.request('discover', { agentId })).toEqual([])
  for (const { id } of [adopted, copy]) {
    await say(person, id, 'What is its name?')
    expect(JSON.stringify(person.model.questions.at(-1)!.body.input).match(/My dog is Rex/g)).toHaveLength(2)
    const { imported } = await client.request('history', { threadId: id })
    expect(imported).toEqual([
      { role: 'user', text: 'My dog is Rex' },
      { role: 'assistant', text: 'My dog is Rex' },
    ])
  }
})

test('in the window an agent answers through Codex, and goes on with a conversation from a terminal', async () => {
  const person = await createCodexPerson()
  const { home, project } = person
  const { terminal } = await beginInTerminal(person)
  const house = await buildHouse()
  const application = await house.start({ env: { HOME: home, SHELL: '/bin/bash' } })
  await call(application, 'signIn')
  const { page } = application
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const said = page.getByRole('region', { name: 'Local conversation' })
  const choose = async (field: string, option: string) => {
    await page.getByLabel(field, { exact: true }).click()
    await page.getByRole('option', { name: option }).click()
  }
  const box = page.getByRole('textbox', { name: 'Message Ada', exact: true })
  const hasFocus = () =>
    eventually(async () => expect(await box.evaluate((field) => field === document.activeElement)).toBe(true))

  await button('New Orlet').click()
  await page.getByText('Runs on this computer').click()
  await page.getByLabel('Name', { exact: true }).fill('Ada')
  await choose('Runtime', 'Codex')
  await page.getByLabel('Model', { exact: true }).waitFor()
  await page.getByLabel('Project folder', { exact: true }).fill(project)
  await button('Light Orlet').click()
  await button('Start conversation').click()
  await button('Create conversation').click()
  await hasFocus()
  await page.keyboard.type('run: echo it works')
  await page.keyboard.press('Enter')
  await said.getByText(/The tool said: .*it works/).waitFor()

  await button('Agent settings').click()
  await page.getByRole('tab', { name: 'Activity' }).click()
  await button('Native conversations').click()
  await choose('Native conversation', 'My dog is Rex')
  await button('Open conversation').click()
  await page.getByRole('alert').getByText('Close this conversation in its native app first').waitFor()
  await terminal.close()
  await button('Open conversation').click()
  await said.getByText('My dog is Rex').first().waitFor()
  await hasFocus()
})

test('what is missing is told apart, and works as soon as it is there', async () => {
  const person = await createCodexPerson()
  const { client, home, project, configure, install } = person
  const status = async () => (await client.request('status', { runtime: 'codex' })).status
  const runtime = { kind: 'codex' } as const
  const { id: agentId } = await client.request('saveAgent', { name: 'Ada', folder: project, runtime })
  const { id } = await client.request('createThread', { agentId })
  expect(await client.request('status', { runtime: 'codex', codexAppServer: 'running' })).toMatchObject({
    status: 'unavailable',
  })

  await install('/nowhere')
  expect(await status()).toBe('missing')
  expect((await say(person, id, 'Hello')).at(-1)).toMatchObject({ status: 'failed' })
  await mkdir(join(home, 'broken'))
  await writeFile(join(home, 'broken', 'codex'), '#!/bin/sh\nexit 1\n', { mode: 0o700 })
  await install(join(home, 'broken'))
  expect(await status()).toBe('unavailable')

  await install(person.programs)
  await configure('')
  expect(await status()).toBe('sign-in-required')
  expect((await say(person, id, 'Hello')).at(-1)).toMatchObject({ status: 'failed', failure: 'codex-sign-in' })
  await configure('model_provider = "here"')
  expect(await status()).toBe('ready')
  expect(localReplyText(await say(person, id, 'Hello'))).toBe('Hello')
  expect(localReplyText(await say(person, id, 'run: touch allowed'))).toContain('exited with code 0')
  await configure('model_provider = "here"\nsandbox_mode = "read-only"')
  const { id: careful } = await client.request('createThread', { agentId })
  expect(localReplyText(await say(person, careful, 'run: touch forbidden'))).toContain('Read-only file system')
})

test('a reply stands once over a broken line, and refusals have names', async () => {
  let asked = 0
  const pieces = ['one ', 'two ', 'three']
  const person = await createCodexPerson((question) =>
    ++asked === 1 ? { pieces, everyMs: 50, cutAfter: 2 } : asked === 2 ? { pieces } : obey(question),
  )
  const { id } = await startConversation(person)
  expect(localReplyText(await say(person, id, 'Count'))).toBe('one two three')
  expect(asked).toBe(2)
  for (const [status, failure] of [
    [401, 'codex-sign-in'],
    [404, 'codex-turn-refused'],
    [429, undefined],
  ] as const) {
    const end = (await say(person, id, `status: ${status}`)).at(-1)
    expect(end).toMatchObject({ status: 'failed' })
    expect(end?.kind === 'status' && end.failure, `${status}`).toBe(failure)
  }
})

test('on a shared server the person’s own turn is left alone, and ours is found again', async () => {
  const person = await createCodexPerson()
  const { client, project, home, model } = person
  let shared = await person.startShared()
  const status = await client.request('status', { runtime: 'codex', codexAppServer: 'running' })
  expect(status.status).toBe('ready')
  const runtime = { kind: 'claude' } as const
  const { id: agentId } = await client.request('saveAgent', { name: 'Ada', folder: project, runtime })
  const codex = { folder: project, draft: '', appServer: 'running', model: status.models[0]!.id } as const
  const { id } = await client.request('createThread', { agentId, codex })
  expect(localReplyText(await say(person, id, 'Hello'))).toBe('Hello')

  const threadId = (await client.request('threads', { agentId }))[0]!.nativeId!
  const editor = await joinRunningCodex({ HOME: home })
  await editor.call('thread/resume', { threadId, excludeTurns: true })
  const ended = new Promise<void>((resolve) => {
    editor.follow(threadId, { notice: ({ method }) => method === 'turn/completed' && resolve() })
  })
  const input = [{ type: 'text', text: 'slowly: one two three four five six seven eight nine ten', text_elements: [] }]
  await editor.call('turn/start', { threadId, input, sandboxPolicy: { type: 'dangerFullAccess' } })
  expect((await say(person, id, 'Me too')).at(-1)).toMatchObject({ status: 'failed', failure: 'codex-thread-busy' })
  await ended
  await editor.close()
  expect(JSON.stringify(model.questions)).not.toContain('Me too')
  // What the person has allowed there is not meant for an agent.
  expect(localReplyText(await say(person, id, 'run: touch ../outside'))).toContain('Read-only file system')

  const text = 'one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen'
  const followed = await submit(person, id, `slowly: ${text}`)
  await eventually(async () => expect(localReplyText(await eventsOf(person, id, followed.id))).toMatch(/^one two/))
  await person.kill(person.hostProcess)
  await person.start()
  await restingHistory(client, id)
  expect(localReplyText(await eventsOf(person, id, followed.id))).toBe(text)

  const lost = await submit(person, id, `slowly: ${text}`)
  await eventually(async () => expect(localReplyText(await eventsOf(person, id, lost.id))).toMatch(/^one two/))
  await shared.kill()
  shared = await person.startShared()
  await restingHistory(client, id)
  expect((await eventsOf(person, id, lost.id)).at(-1)).toMatchObject({ status: 'interrupted' })
  await shared.kill()
})

test('an agent without hands thinks with the Codex sign-in, and still reads the page beside it', async () => {
  const page = createServer((_, response) => {
    response.end(JSON.stringify({ result: { url: 'https://a.test/', title: 'A', text: 'Open until six' } }))
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void page.close())
  const person = await createCodexPerson(({ body }) => {
    const outputs = body.input.filter(({ type }) => type === 'function_call_output')
    if (outputs.length === 0) return { call: { name: 'exec_command', arguments: { cmd: 'cat /etc/passwd' } } }
    if (outputs.length === 1) return { call: { name: 'read_page', arguments: {} } }
    return { pieces: [JSON.stringify(outputs)] }
  })
  const { client, project, model } = person
  const chosen = (await client.request('status', { runtime: 'codex' })).models[0]!.id
  const connection = await client.request('saveCodexInference', { model: chosen })
  expect(connection).toMatchObject({ mode: 'codex', model: chosen, created: true })
  expect(await client.request('saveCodexInference', { model: chosen })).toMatchObject({ created: false })
  const runtime = { kind: 'openclaw', inferenceConnectionId: connection.id } as const
  const { id: agentId } = await client.request('saveAgent', { name: 'Ada', folder: project, runtime })
  const { id: threadId } = await client.request('createThread', { agentId })

  const desktopBrowser = { port: (page.address() as AddressInfo).port, token: 'page-token', opening: 'one' }
  const message = { threadId, operationId: randomUUID(), text: 'When do they close?', attachments: [] }
  await client.request('submit', { ...message, desktopBrowser })
  const { events } = await restingHistory(client, threadId)
  expect(localReplyText(events)).toMatch(/No execution environment.*Open until six/)
  expect(toolsOf(events)).toEqual([
    ['browser', 'running'],
    ['browser', 'completed'],
  ])
  expect(JSON.stringify(model.questions[0]!.body)).toContain('You are Ada,')
  await client.request('saveAgent', { id: agentId, runtime: { kind: 'codex' } })
  expect(await client.request('discover', { agentId })).toEqual([])
})
