import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { LocalHostAnswer, LocalHostInput, LocalHostMethod } from '#shared/local-agents/methods.ts'
import { startModelServer } from '#runtime/testing/model-server.ts'
import type { Application } from './support/application.ts'
import { buildHouse, call, eventually } from './support/house.ts'
import { processesOf } from './support/processes-of.ts'

async function ask<Method extends LocalHostMethod>(
  application: Application,
  method: Method,
  input?: LocalHostInput<Method>,
): Promise<LocalHostAnswer<Method>> {
  const answer = await call(application, 'localAgents.request', method, input)
  expect(answer, method).not.toHaveProperty('failed')
  return answer as LocalHostAnswer<Method>
}

async function startConversation(application: Application, inferenceConnectionId: string, model: string) {
  const agent = await ask(application, 'saveAgent', {
    name: 'Ada',
    folder: '/tmp',
    runtime: { kind: 'openclaw', inferenceConnectionId, model },
  })
  return ask(application, 'createThread', { agentId: agent.id })
}

const submit = (application: Application, threadId: string, text: string, operationId: string = randomUUID()) =>
  ask(application, 'submit', { threadId, operationId, text, attachments: [] })

const turnsOf = async (application: Application, threadId: string) =>
  (await ask(application, 'history', { threadId })).operations.map(({ text, status }) => [text, status])

const hostsOf = async (folder: string) =>
  (await processesOf(folder)).filter((line) => line.includes('--standalone-local'))

test('an agent of this computer answers, over a killed host and core, and ends with the application', async () => {
  const house = await buildHouse()
  const model = await startModelServer()
  let application = await house.start()
  expect(await call(application, 'localAgents.request', 'hello')).toMatchObject({
    failed: 'Sign in to open Local agents',
  })
  await call(application, 'signIn')
  // The page would read any file with them.
  for (const method of ['shutdown', 'importAsset', 'saveMcpConfiguration'] as const) {
    expect(await call(application, 'localAgents.request', method, { path: '/etc/passwd' })).toMatchObject({
      failed: 'Choose the file through Desktop',
    })
  }
  expect(await hostsOf(house.dataFolder)).toEqual([])

  const { id } = await ask(application, 'saveInference', { mode: 'offline', endpoint: model.endpoint, model: 'echo' })
  const { id: threadId } = await startConversation(application, id, 'echo')
  const operationId = randomUUID()
  await submit(application, threadId, 'Hello', operationId)
  await eventually(async () => expect(await turnsOf(application, threadId)).toEqual([['Hello', 'completed']]))

  const { pid } = await ask(application, 'hello')
  process.kill(pid, 'SIGKILL')
  // Until it has gone it still takes a request, whose end nobody knows then.
  await eventually(async () => expect(await hostsOf(house.dataFolder)).toEqual([]))
  expect(await submit(application, threadId, 'Hello', operationId)).toMatchObject({ fresh: false, status: 'completed' })
  await application.kill()
  application = await house.start()
  await submit(application, threadId, 'Again')
  await eventually(async () =>
    expect(await turnsOf(application, threadId)).toEqual([
      ['Hello', 'completed'],
      ['Again', 'completed'],
    ]),
  )
  expect(model.questions).toHaveLength(2)
  expect(await hostsOf(house.dataFolder)).toHaveLength(1)
  await application.quit()
  expect(await processesOf(house.dataFolder)).toEqual([])
})

test('hosted models end with the sign-in and come back with it', async () => {
  const house = await buildHouse({ pace: { deltaMs: 150 } })
  const application = await house.start()
  await call(application, 'signIn')
  const status = await call(application, 'localQuillmarInference.status')
  expect(status).toMatchObject({ state: 'ready' })
  const connection = await call(application, 'localQuillmarInference.connect', 'quillmar-swift')
  const { id: threadId } = await startConversation(application, (connection as { id: string }).id, 'quillmar-swift')
  // Word by word it is repeated, which takes longer than any sign-out.
  await submit(application, threadId, 'O '.repeat(200))
  const asked = () => house.service.log.find('POST /desktop_local_agent/responses')
  await eventually(() => expect(asked()).toHaveLength(1))
  await call(application, 'signOut')
  await eventually(() => expect(asked()[0]).toMatchObject({ closed: true }))
  expect(await call(application, 'localAgents.request', 'roster')).toMatchObject({
    failed: 'Sign in to open Local agents',
  })

  await call(application, 'signIn')
  await submit(application, threadId, 'Go on')
  await eventually(async () => expect((await turnsOf(application, threadId)).at(-1)).toEqual(['Go on', 'completed']))
})

test('a provider key outlives its host, and rests encrypted', async () => {
  const house = await buildHouse()
  const application = await house.start()
  await call(application, 'signIn')
  const key = 'sk-very-secret-key'
  const endpoint = 'https://models.provider.example/v1'
  const { id } = await ask(application, 'saveInference', { mode: 'direct', endpoint, model: 'any', key })
  const file = join(house.dataFolder, 'Quillmar Dev', 'local-agents', 'provider-keys', `${id}.key`)
  expect(await readFile(file, 'latin1')).not.toContain(key)
  expect(await call(application, 'localAgents.request', 'unlockInference', { id, key: 'a\nb' })).toMatchObject({
    failed: 'Enter a valid provider key',
  })
  expect(await ask(application, 'removeInference', { id })).toEqual({ deleted: true })
  await expect(readFile(file)).rejects.toThrow('ENOENT')
})
