import { spawn as spawnProcess } from 'node:child_process'
import { once } from 'node:events'
import { randomInt, randomUUID } from 'node:crypto'
import { open, readdir, readFile, writeFile } from 'node:fs/promises'
import { DatabaseSync } from 'node:sqlite'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test } from 'vitest'
import { waitForLocalHost } from '#machine/local-agents/client.ts'
import { pause } from '#shared/clock.ts'
import { createConversation, createHostProfile, restingHistory } from '../testing/host-process.ts'
import { echo, startModelServer } from '../testing/model-server.ts'

test('of several starters one stays, and another build takes its place', async () => {
  const { client, spawn } = await createHostProfile()
  const starters = [spawn('first'), spawn('first'), spawn('first')]
  const ends = starters.map((child) => once(child, 'exit'))
  const { pid } = await waitForLocalHost(client)
  const codes = await Promise.all(ends.filter((_, place) => starters[place]!.pid !== pid))
  expect(codes).toEqual([
    [0, null],
    [0, null],
  ])

  const next = spawn('second', '--watch-supervisor')
  await pause(300)
  await expect(client.request('shutdown', { expectedPid: 1 })).rejects.toThrow('Another process')
  await client.request('shutdown')
  expect(await waitForLocalHost(client, { build: 'second' })).toMatchObject({ pid: next.pid })
  const ended = once(next, 'exit')
  next.stdin!.end()
  expect(await ended).toEqual([0, null])
})

test('a damaged file of the agents is kept aside, and told of once, whoever of several starters finds it', async () => {
  const { profile, client, spawn } = await createHostProfile()
  await writeFile(profile.database, 'No database any more'.repeat(100))
  for (const _ of [1, 2, 3]) spawn()
  await waitForLocalHost(client)
  expect(await client.request('roster')).toEqual([])
  const aside = await client.request('takeDamagedFile')
  expect(aside).toContain('catalog.sqlite.damaged-')
  expect(await readFile(aside!, 'utf8')).toContain('No database any more')
  expect(await client.request('takeDamagedFile')).toBeNull()
  const files = await readdir(profile.directory)
  expect(files.filter((name) => name.includes('damaged'))).toHaveLength(1)
})

test('agents can be read also while nothing can be written, not even that one of them was interrupted', async () => {
  const model = await startModelServer((question) => ({ ...echo(question), everyMs: 60_000 }))
  onTestFinished(model.close)
  const { profile, client, start, kill } = await createHostProfile()
  const first = await start()
  const { id: threadId, agentId } = await createConversation(client, model.endpoint)
  await client.request('submit', { threadId, operationId: randomUUID(), text: 'Hello', attachments: [] })
  while (model.questions.length === 0) await pause(20)
  await kill(first)
  const program = fileURLToPath(new URL('../main.ts', import.meta.url))
  const words = [process.execPath, program, '--standalone-local', profile.directory, 'build']
  const host = spawnProcess('sh', ['-c', 'ulimit -f 0 && exec "$@"', 'sh', ...words], { stdio: 'ignore' })
  onTestFinished(() => void host.kill('SIGKILL'))
  await waitForLocalHost(client)
  expect(await client.request('roster')).toMatchObject([{ id: agentId }])
  await expect(client.request('setBackground', { enabled: true })).rejects.toThrow()
})

test('a model that was asked is not asked again after a crash', async () => {
  const model = await startModelServer((question) => ({ ...echo(question), everyMs: 60_000 }))
  onTestFinished(model.close)
  const { client, start, kill } = await createHostProfile()
  const host = await start()
  const { id: threadId } = await createConversation(client, model.endpoint)
  await client.request('submit', { threadId, operationId: randomUUID(), text: 'Hello', attachments: [] })
  while (model.questions.length === 0) await pause(20)
  await kill(host)
  await start()
  expect((await client.request('history', { threadId })).operations).toMatchObject([{ status: 'interrupted' }])
})

test.each(['events', 'events_of_conversation'])(
  'a host starts also with the last entries in %s damaged',
  async (name) => {
    const model = await startModelServer((question) => ({ ...echo(question), everyMs: 60_000 }))
    onTestFinished(model.close)
    const { profile, client, start, kill } = await createHostProfile()
    const host = await start()
    const { id: threadId } = await createConversation(client, model.endpoint)
    await client.request('submit', { threadId, operationId: randomUUID(), text: 'Hello', attachments: [] })
    while (model.questions.length === 0) await pause(20)
    await kill(host)

    const database = new DatabaseSync(profile.database)
    database.exec('PRAGMA journal_mode = DELETE')
    const { rootpage } = database.prepare('SELECT rootpage FROM sqlite_schema WHERE name = ?').get(name)!
    database.close()
    const file = await open(profile.database, 'r+')
    const pageSize = 4096
    await file.write(Buffer.alloc(pageSize, 0xff), 0, pageSize, (Number(rootpage) - 1) * pageSize)
    await file.close()

    await start()
    expect(await client.request('takeDamagedFile')).toContain('catalog.sqlite.damaged-')
  },
)

test('a damaged message and draft keep nobody from the other conversations', async () => {
  const model = await startModelServer(() => ({ pieces: ['Yes'] }))
  onTestFinished(model.close)
  const { profile, client, start, kill } = await createHostProfile()
  const host = await start()
  const { id: threadId, agentId } = await createConversation(client, model.endpoint)
  const { id: other } = await client.request('createThread', { agentId })
  await client.request('submit', { threadId, operationId: 'long', text: 'x'.repeat(15_000), attachments: [] })
  await restingHistory(client, threadId)
  await client.request('saveDraft', { threadId, draft: 'x'.repeat(15_000), attachments: [] })
  await kill(host)

  const database = new DatabaseSync(profile.database)
  database.exec('PRAGMA journal_mode = DELETE')
  database.close()
  const content = await readFile(profile.database)
  for (let page = 0; page < content.length; page += 4096) {
    if (/^x+$/.test(content.toString('latin1', page + 4, page + 4096))) content.fill(0xff, page, page + 4096)
  }
  await writeFile(profile.database, content)

  await start()
  expect(await client.request('threads', { agentId })).toMatchObject([{ id: other }, { id: threadId }])
  await expect(client.request('history', { threadId })).rejects.toThrow('This conversation is damaged')
  await client.request('submit', { threadId: other, operationId: 'next', text: 'Hello', attachments: [] })
  expect((await restingHistory(client, other)).operations).toMatchObject([{ status: 'completed' }])
})

test('every message is taken once and answered at most once, whenever the process is killed', async () => {
  const rounds = Number(process.env.QUILLMAR_KILL_ROUNDS ?? 8)
  const model = await startModelServer((question) => ({ ...echo(question), everyMs: 5 }))
  const { client, spawn, start, kill } = await createHostProfile()
  let host = await start()
  const { id: threadId } = await createConversation(client, model.endpoint)

  const sent: string[] = []
  for (let round = 0; round < rounds; round++) {
    const killed = (async () => {
      // The second one is often still starting.
      for (const _ of [1, 2]) {
        await pause(randomInt(250))
        await kill(host)
      }
    })()
    for (const part of ['a', 'b']) {
      const message = { threadId, operationId: randomUUID(), text: `message ${round}${part}`, attachments: [] }
      sent.push(message.text)
      // As the application does it: again under the same name until there is an answer.
      while (!(await client.request('submit', message).catch(() => null))) {
        if (host.exitCode !== null || host.signalCode !== null) host = spawn()
        await pause(20)
      }
    }
    await killed
    host = await start()
  }

  const { operations, events } = await restingHistory(client, threadId)
  expect(operations.map(({ text }) => text)).toEqual(sent)
  expect(new Set(operations.map(({ status }) => status)).difference(new Set(['completed', 'interrupted']))).toEqual(
    new Set(),
  )
  const asked = model.questions.map(({ body }) => body.input.at(-1)!.content)
  expect(new Set(asked).size).toBe(asked.length)
  const answered = operations.filter(({ status }) => status === 'completed').map(({ id, text }) => [id, text])
  for (const [operationId, text] of answered) {
    const reply = events.filter((event) => event.operationId === operationId && event.kind === 'text')
    expect(reply).toMatchObject([{ text: `You said: ${text}` }])
  }
  await model.close()
}, 300_000)
