import { createServer } from 'node:http'
import { expect, onTestFinished, test, vi } from 'vitest'
import { digestOf } from '#machine/digest.ts'
import { resolveLocalProfile } from '#machine/local-agents/profile.ts'
import { writePrivateFile } from '#machine/private-files.ts'
import type { RuntimeSource } from '../../runtime-archive/manifest.ts'
import { readRequestBody } from '../../testing/http-server.ts'
import { makeTemporaryFolder } from '../../testing/temporary-folder.ts'
import { createLocalAgentHost } from './handle.ts'
import { mainProfileDirectory } from './start-host.ts'

/** A host that runs already and never tells its roster, and the processes that were given the keys of the sign-in. */
async function createRunningHost() {
  const userData = await makeTemporaryFolder()
  const runtime = { directory: userData, source: {} as RuntimeSource }
  const profile = await resolveLocalProfile(mainProfileDirectory(userData))
  await writePrivateFile(profile.key, 'a'.repeat(64))
  const state = { pid: 1, cutsNext: false, lastMethod: '' }
  const server = createServer(async (request, response) => {
    const { method } = JSON.parse(await readRequestBody(request)) as { method: string }
    state.lastMethod = method
    if (state.cutsNext) {
      state.cutsNext = false
      return void request.socket.destroy()
    }
    if (method === 'roster') return
    const hello = { version: 1, build: digestOf(JSON.stringify(runtime.source)), pid: state.pid }
    response.end(JSON.stringify({ result: method === 'hello' ? hello : null }))
  }).listen(profile.socket)
  onTestFinished(() => void server.close())

  const unlocked: number[] = []
  const { host, ensureRunning, lockHostedInference } = createLocalAgentHost({
    userData,
    runtime,
    nodeExecutable: '/nowhere',
    restoreHostedInference: async () => void unlocked.push(state.pid),
  })
  return { state, unlocked, host, ensureRunning, lockHostedInference }
}

test('a host that the system has started in place of ours gets the keys of the sign-in too', async () => {
  vi.useFakeTimers({ toFake: ['setInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const { state, unlocked, ensureRunning } = await createRunningHost()
  for (state.pid of [1, 1, 2, 2]) await ensureRunning()
  expect(unlocked).toEqual([1, 2])
  // Its routines need them also while nobody asks for anything.
  state.pid = 3
  vi.advanceTimersByTime(5 * 60_000)
  await vi.waitFor(() => expect(unlocked).toEqual([1, 2, 3]))
})

test('a host that ends while it is greeted is greeted once more', async () => {
  const { state, unlocked, ensureRunning } = await createRunningHost()
  await ensureRunning()
  state.cutsNext = true
  await ensureRunning()
  expect(unlocked).toEqual([1, 1])
})

test('a host that does not answer in time hears of a sign-out, and is looked for anew', async () => {
  const { state, unlocked, host, ensureRunning, lockHostedInference } = await createRunningHost()
  await ensureRunning()
  const limit = vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(AbortSignal.timeout(100))
  onTestFinished(() => limit.mockRestore())
  await expect(host.request('roster')).rejects.toThrow('timeout')
  await lockHostedInference(Promise.resolve(['key']))
  expect(state.lastMethod).toBe('lockQuillmarInference')
  await ensureRunning()
  expect(unlocked).toEqual([1, 1])
})
