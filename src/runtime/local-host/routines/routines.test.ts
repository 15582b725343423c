import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { resolveLocalProfile } from '#machine/local-agents/profile.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import { createConversation, restingHistory } from '../../testing/host-process.ts'
import { startModelServer } from '../../testing/model-server.ts'
import { createHost } from '../host.ts'
import { createMethods } from '../methods/methods.ts'
import { openCatalog } from '../storage/catalog.ts'
import { runDueRoutines } from './scheduler.ts'

const minuteMs = 60_000

async function openHost() {
  const folder = await mkdtemp(join(tmpdir(), 'quillmar-routines-'))
  const profile = await resolveLocalProfile(folder)
  const catalog = await openCatalog(profile.database, 0)
  const model = await startModelServer()
  const host = createHost(catalog, profile)
  onTestFinished(async () => {
    await host.runner.stopAll()
    catalog.close()
    await model.close()
    await rm(folder, { recursive: true })
  })
  const methods = createMethods(host, 'build', () => undefined)
  const client = { request: async (method: keyof typeof methods, input?: unknown) => methods[method](input) }
  const requester = client as LocalHostRequester
  return { host, model, requester, conversation: await createConversation(requester, model.endpoint) }
}

test('a routine runs once at its time, and says why when it cannot', async () => {
  const { host, requester, conversation } = await openHost()
  const { id: threadId, runtime } = conversation

  const plan = { threadId, text: 'Look around', intervalMinutes: 10 }
  await expect(requester.request('saveRoutine', { ...plan, intervalMinutes: 0 })).rejects.toThrow('from 1 to 1,440')
  const { id: routineId, nextAt = 0 } = await requester.request('saveRoutine', plan)
  await requester.request('saveRoutine', { ...plan, text: 'Look again' })
  const routine = async () => (await requester.request('routines', { threadId }))[0]

  runDueRoutines(host, nextAt + 1_000)
  runDueRoutines(host, nextAt + 2_000)
  expect(await routine()).toMatchObject({ missed: 0, nextAt: nextAt + 10 * minuteMs, lastRun: { status: 'running' } })
  runDueRoutines(host, nextAt + 10 * minuteMs)
  expect(await routine()).toMatchObject({ missed: 1 })
  const { operations } = await restingHistory(requester, threadId)
  expect(operations).toMatchObject([
    { text: 'Look around', status: 'completed' },
    { text: 'Look again', status: 'completed' },
  ])
  expect(await routine()).toMatchObject({ lastRun: { status: 'ok' } })

  await requester.request('removeInference', { id: runtime.inferenceConnectionId! })
  expect(await routine()).toMatchObject({ scheduleStatus: 'inference-disconnected' })
  expect(await requester.request('updateRoutine', { routineId, enabled: false })).toMatchObject({ changed: true })
  expect(await routine()).not.toHaveProperty('nextAt')
  expect(await requester.request('deleteRoutine', { routineId })).toEqual({ deleted: true })
})

test('a run that a full disk keeps from its beginning goes with its routine too', async () => {
  const { host, model, requester, conversation } = await openHost()
  const plan = { threadId: conversation.id, text: 'Look around', intervalMinutes: 10 }
  const { id: routineId, nextAt = 0 } = await requester.request('saveRoutine', plan)
  const change = vi.spyOn(host.catalog, 'change')
  change.mockImplementationOnce(host.catalog.append).mockImplementationOnce(() => expect.fail('The disk is full'))
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  runDueRoutines(host, nextAt)
  await requester.request('deleteRoutine', { routineId })
  await vi.advanceTimersByTimeAsync(5_000)
  vi.useRealTimers()
  expect((await restingHistory(requester, conversation.id)).operations).toMatchObject([{ status: 'interrupted' }])
  expect(model.questions).toEqual([])
})

test('a routine waits for the key of its model, and leaves no failures behind', async () => {
  const { host, model, requester, conversation } = await openHost()
  const access = { endpoint: model.endpoint, key: 'bridge-key', scope: 'me' }
  const { id } = await requester.request('saveQuillmarInference', { ...access, model: 'large' })
  const { agentId } = conversation
  await requester.request('saveAgent', { id: agentId, runtime: { kind: 'openclaw', inferenceConnectionId: id } })
  const { id: threadId } = await requester.request('createThread', { agentId })
  const plan = { threadId, text: 'Look around', intervalMinutes: 10 }
  const { nextAt = 0 } = await requester.request('saveRoutine', plan)

  await requester.request('lockQuillmarInference', { keys: null })
  runDueRoutines(host, nextAt)
  expect(await requester.request('routines', { threadId })).toMatchObject([
    { missed: 1, scheduleStatus: 'unavailable' },
  ])
  await requester.request('unlockQuillmarInference', { ...access, id })
  runDueRoutines(host, nextAt + 10 * minuteMs)
  expect((await restingHistory(requester, threadId)).operations).toMatchObject([{ status: 'completed' }])
})

test('a run that waits for its conversation goes with its routine, or with the words that it had', async () => {
  const { host, requester, conversation } = await openHost()
  const { id: threadId } = conversation
  const routine = { threadId, text: 'Look around', intervalMinutes: 10 }
  const { id: off, nextAt = 0 } = await requester.request('saveRoutine', routine)
  const { id: deleted } = await requester.request('saveRoutine', routine)
  const { id: changed } = await requester.request('saveRoutine', routine)
  await requester.request('submit', { threadId, operationId: 'first', text: 'Hello', attachments: [] })
  runDueRoutines(host, nextAt + 1_000)
  await requester.request('updateRoutine', { routineId: off, enabled: false })
  await requester.request('deleteRoutine', { routineId: deleted })
  await requester.request('updateRoutine', { ...routine, routineId: changed, text: 'Look elsewhere' })
  const { operations } = await restingHistory(requester, threadId)
  expect(operations.map(({ status }) => status)).toEqual(['completed', 'interrupted', 'interrupted', 'interrupted'])
})
