import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createLocalApprovalWatcher } from '#core/device/access/approval-watcher.ts'
import { createLocalDeviceAccess } from '#core/device/access/local-access.ts'
import { createDeviceApi } from '#core/device/registry/device-api.ts'
import { createServiceClient } from '#core/service/service-client.ts'
import { pauseDeviceService, waitForProcessExit } from '#machine/device/control-client.ts'
import { type ApprovalDecision, type LocalApprovalRequest } from '#machine/device/control-protocol.ts'
import { journalFile, openOperationJournal } from '#machine/device/journal.ts'
import { isRunning } from '#machine/lock-holder.ts'
import { abortable } from '#shared/abortable.ts'
import { pause } from '#shared/clock.ts'
import { createControlServer } from '../src/runtime/device-service/control/server.ts'
import { agentId, connect, lendComputer, type LentComputer } from './testing/lent-computer.ts'
import { signIn } from './testing/sign-in.ts'

test.each(['pause', 'stop', 'SIGTERM', 'SIGKILL'] as const)(
  'nothing runs on after %s, and the cloud knows',
  async (way) => {
    const computer = await lendComputer()
    const { project, home } = computer
    await connect(computer)
    await computer.allow('machine', [], home)
    const pid = await computer.start()
    const file = join(project, 'processes')
    await writeFile(file, '')
    const outcome = computer.run('sh', '-c', `sleep 300 & echo $! > ${file}; echo $$ >> ${file}; sleep 300`)
    const started = async () => (await readFile(file, 'utf8')).trim().split('\n').filter(Boolean).map(Number)
    while ((await started()).length < 2) await pause(20)

    if (way === 'pause' || way === 'stop') expect(await computer.ask(way)).toMatchObject({ ok: true, status: { pid } })
    else process.kill(pid, way)
    await waitForProcessExit(pid)
    for (const one of await started()) while (isRunning(one)) await pause(20)

    if (way === 'SIGKILL') await computer.start()
    expect(await outcome).toMatchObject({ state: way === 'SIGKILL' ? 'unknown' : 'cancelled' })
    await computer.start()
    // Only a pause goes on by itself.
    const status = await computer.ask('status')
    expect(status).toMatchObject({ status: { connection: way === 'stop' ? 'none' : expect.stringMatching('connect') } })
  },
)

test('of several starters one service stays, for as long as somebody owns it', async () => {
  const computer = await lendComputer()
  const [pid, ...others] = await Promise.all([computer.start(), computer.start(), computer.start()])
  expect(others).toEqual([pid, pid])
  const lease = await connect(computer)
  const next = await computer.own()
  expect(await lease.close()).toMatchObject({ controllers: { foreground: true } })
  const target = { ...computer.target, connection: { ...computer.target.connection, pairing_generation: 2 } }
  const owner = { kind: 'owner.attach', role: 'foreground', id: '0'.repeat(64) } as const
  expect(await computer.ask({ ...owner, target })).toEqual({ ok: false })
  expect(await next.close()).toMatchObject({ pid, controllers: { foreground: false } })
  await waitForProcessExit(pid!)
})

test('what runs goes on when the person connects the computer again', async () => {
  const computer = await lendComputer()
  await connect(computer)
  await computer.allow('machine', [], computer.home)
  const file = join(computer.project, 'begun')
  const outcome = computer.run('sh', '-c', `touch '${file}'; sleep 1; echo done`)
  await vi.waitFor(() => readFile(file), 10_000)
  await connect(computer)
  expect(await outcome).toMatchObject({ state: 'completed', result: { stdout: 'done\n' } })
})

test('what runs ends with the agent’s access, and with the computer’s', async () => {
  const computer = await lendComputer()
  const { cloud, binding, run } = computer
  await connect(computer)
  await computer.allow('machine', [], computer.home)
  const [organization] = cloud.state.organizations
  const device = organization!.devices.find(({ id }) => id === binding.deviceId)!
  const [grant] = organization!.deviceGrants.filter(({ deviceId }) => deviceId === binding.deviceId)
  for (const record of [grant!, device]) {
    const file = join(computer.project, record.id)
    // As many as run at once.
    const outcomes = Array.from({ length: 20 }, () => run('sh', '-c', `echo $$ >> '${file}'; exec sleep 600`))
    const pids = await vi.waitFor(async () => {
      const lines = (await readFile(file, 'utf8')).match(/\d+\n/g)!
      expect(lines).toHaveLength(20)
      return lines.map(Number)
    }, 10_000)
    record.revoked_at = new Date().toISOString()
    await vi.waitFor(() => expect(pids.filter(isRunning)).toEqual([]), 10_000)
    if (record === grant) expect(await outcomes[0]).toMatchObject({ state: 'cancelled' })
    record.revoked_at = null
  }
})

test('a service that does not listen is ended all the same', async () => {
  const computer = await lendComputer()
  await connect(computer)
  const pid = await computer.start()
  process.kill(pid, 'SIGSTOP')
  await pauseDeviceService(computer.profile, computer.token)
  // It has let go of its database a moment before.
  await vi.waitFor(() => expect(isRunning(pid)).toBe(false))
})

/** What the application sets on the computer, for the sign-in of that token. */
function openAccess({ binding, target, profile, token }: LentComputer, signedIn = 'token') {
  const { signal } = new AbortController()
  const session = { token: signedIn, userId: 'usr_ada', organizationId: binding.organizationId, signal }
  const api = createDeviceApi(createServiceClient(profile.apiOrigin, fetch), session)
  return createLocalDeviceAccess({ binding, session, target, profile, token, api, signal })
}

test('a change of the projects takes nothing away when the line is cut on the way', async () => {
  const computer = await lendComputer()
  const { cloud, profile, project, home } = computer
  await connect(computer)
  await computer.allow('projects', [agentId], project)
  const access = openAccess(computer, await signIn(cloud, profile.apiOrigin))
  const watcher = createLocalApprovalWatcher(access, {
    setup: async () => ({ roots: [project, home], trustedAgents: [], access: 'projects' }),
    prompt: async () => 'deny',
  })
  cloud.faults.set({ requests: [{ on: 'POST /process_surface', do: 'cut-before' }] })
  await expect(watcher.enable()).rejects.toThrow()
  expect(await computer.run('echo')).toMatchObject({ state: 'completed' })
  await watcher.close()
})

test('agents lose their access also while nothing can be written', async () => {
  const computer = await lendComputer()
  await connect(computer)
  await computer.allow('projects', [agentId], computer.project)
  const pid = await computer.start()
  // As on a full disk.
  execFileSync('prlimit', [`--pid=${pid}`, '--fsize=0'])
  await createLocalApprovalWatcher(openAccess(computer), {
    setup: async () => null,
    prompt: async () => 'deny',
  }).disable()
  await computer.start()
  expect(await computer.run('echo')).toMatchObject({ error: 'Local tasks are not allowed for this computer' })
})

test('a service that is slow for some seconds keeps its owner, its question and the answer', async () => {
  const computer = await lendComputer()
  const { project } = computer
  const lease = await connect(computer)
  await computer.allow('projects', [], project)
  const pid = await computer.start()
  const access = openAccess(computer)
  const answer = Promise.withResolvers<ApprovalDecision>()
  const prompt = vi.fn((_: LocalApprovalRequest, signal: AbortSignal) => abortable(signal, () => answer.promise))
  const watcher = createLocalApprovalWatcher(access, { setup: async () => null, prompt })
  const watched = watcher.watch().catch(() => undefined)
  const outcome = computer.run('echo', 'hi')
  await vi.waitFor(() => expect(prompt).toHaveBeenCalledOnce(), 10_000)

  process.kill(pid, 'SIGSTOP')
  const status = access.status({ isPatient: true })
  // A renewal of the owner has failed by then, and a look at the question.
  await pause(4_000)
  answer.resolve('once')
  await pause(3_000)
  process.kill(pid, 'SIGCONT')
  expect(await status).toMatchObject({ enabled: true })
  expect(await outcome).toMatchObject({ state: 'completed' })
  expect(prompt).toHaveBeenCalledOnce()
  expect(lease.alive).toBe(true)
  await watcher.close()
  await watched
})

test('a service that is ending already is waited for, whatever it answers', async () => {
  const { profile, token } = await lendComputer()
  const journal = await openOperationJournal(journalFile(profile))
  const ending = createControlServer(profile, token, async () => ({ result: { ok: false } }))
  await mkdir(profile.runtimeDirectory, { mode: 0o700 })
  await once(ending.listen(profile.endpoint), 'listening')
  let hasGone = false
  const paused = pauseDeviceService(profile, token).then(() => expect(hasGone).toBe(true))
  await pause(500)
  hasGone = true
  journal.close()
  await paused
  ending.close()
})
