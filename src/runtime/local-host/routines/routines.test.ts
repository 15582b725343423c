import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { resolveLocalProfile } from '#machine/local-agents/profile.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import { createConversation, restingHistory } from '../../testing/host-process.ts'
import { startModelServer } from '../../testing/model-server.ts'
import { createHost } from '../host.ts'
import { createMethods } from '../methods/methods.ts'
import { openCatalog } from '../storage/catalog.ts'
import { runDueRoutines } from './scheduler.ts'

const minuteMs = 60_000

test('a routine runs once at its time, and says why when it cannot', async () => {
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
  const { id: threadId, runtime } = await createConversation(requester, model.endpoint)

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
