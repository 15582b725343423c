import { once } from 'node:events'
import { chmod, mkdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { connect as connectTo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
import { createLocalApprovalWatcher } from '#core/device/access/approval-watcher.ts'
import { createLocalDeviceAccess } from '#core/device/access/local-access.ts'
import { createDeviceApi } from '#core/device/registry/device-api.ts'
import { createServiceClient } from '#core/service/service-client.ts'
import { pauseDeviceService, waitForProcessExit } from '#machine/device/control-client.ts'
import { type ApprovalDecision, type LocalApprovalRequest, toLine } from '#machine/device/control-protocol.ts'
import { journalFile, openOperationJournal } from '#machine/device/journal.ts'
import { isRunning } from '#machine/lock-holder.ts'
import { abortable } from '#shared/abortable.ts'
import { pause } from '#shared/clock.ts'
import { createControlServer } from '../src/runtime/device-service/control/server.ts'
import { agentId, lendComputer, type LentComputer } from './testing/lent-computer.ts'

async function connect(computer: LentComputer) {
  await computer.start()
  expect(await computer.ask({ kind: 'connect', intent: computer.target })).toMatchObject({ ok: true })
  return computer.own()
}

/** What the person is asked next. */
async function question(computer: LentComputer, before?: LocalApprovalRequest): Promise<LocalApprovalRequest> {
  for (;;) {
    const result = await computer.ask({ kind: 'local.next' })
    if (result.ok && result.pending && result.pending.id !== before?.id) return result.pending
    await pause(20)
  }
}

test('what was allowed runs, and everything else is refused with its sentence', async () => {
  const computer = await lendComputer()
  const { project, home, order, run } = computer
  await connect(computer)
  const off = 'Local tasks are not allowed for this computer'
  expect(await run('echo')).toMatchObject({ state: 'failed', error: off })

  await mkdir(join(home, 'private'))
  await symlink(join(home, 'private'), join(project, 'link'))
  await computer.allow('projects', [agentId], project)
  const words = ['a b', '$HOME', '`id`', '', '--', "'", '\n']
  expect(await run('printf', '<%s>', ...words)).toMatchObject({
    state: 'completed',
    result: { exitCode: 0, stdout: words.map((word) => `<${word}>`).join(''), truncated: false },
  })
  expect(await run('sh', '-c', 'yes | head -c 200000; echo end; exit 7')).toMatchObject({
    result: { exitCode: 7, stdout: expect.stringMatching(/^(\n?y)+\nend\n$/), truncated: true },
  })

  const command = ['echo', 'hi']
  const late = { command: ['sleep', '60'], cwd: project, timeoutMs: 50 }
  expect(await order('system.run', late)).toMatchObject({ state: 'failed', result: { timedOut: true } })
  const prepared = await order('system.run.prepare', { command, cwd: project })
  const run1 = { command, cwd: project, ...prepared.result }
  expect(await order('system.run', run1)).toMatchObject({ result: { stdout: 'hi\n' } })

  const refusals: [string, Parameters<typeof order>][] = [
    ['The working folder is outside your selected projects', ['system.run', { command, cwd: home }]],
    ['The working folder is outside your selected projects', ['system.run', { command, cwd: join(project, 'link') }]],
    ['Programs outside your selected projects are found by name only', ['system.which', { names: ['/bin/sh'] }]],
    ['A selected project folder is required', ['system.run', { command }]],
    ['Invalid local request', ['system.run', { command, cwd: project, elevated: true }]],
    ['Invalid local request', ['system.run', { command: 'echo hi', cwd: project }]],
    ['Invalid local request', ['system.run', { ...run1, command: ['echo', 'ho'] }]],
    ['cd is not installed on this computer', ['system.run', { command: ['cd', '/'], cwd: project }]],
    ['Local request is too large for approval', ['system.run', { command: ['echo', 'x'.repeat(5000)], cwd: project }]],
    [off, ['worker.launch.v1', {}]],
    ['Unsupported local request', ['system.update', {}]],
  ]
  for (const [error, given] of refusals) expect(await order(...given)).toMatchObject({ state: 'failed', error })

  const forged: [string, object][] = [
    [off, { pairing_generation: 2 }],
    [off, { organization_id: 'org_studio' }],
    [off, { capability: 'computer' }],
    ['Local request binding changed', { request_hash: '0'.repeat(64) }],
    ['Local request binding changed', { command: 'system.which' }],
    [off, { native_device_id: '0'.repeat(64) }],
    ['Local request binding changed', { agent_id: '../agent' }],
  ]
  for (const [error, members] of forged) {
    const forge: Parameters<typeof order>[2] = (work) => ({ ...work, admission: { ...work.admission, ...members } })
    expect(await order('system.run', { command, cwd: project }, forge)).toMatchObject({ state: 'failed', error })
  }
  const other = await order('system.run', { command, cwd: project }, ({ invocation, ...work }) => ({
    ...work,
    invocation: { ...invocation, paramsJSON: JSON.stringify({ command: ['id'], cwd: project }) },
  }))
  expect(other).toMatchObject({ error: 'Local request binding changed' })
})

test('a coding tool works on a task where the whole computer is lent', async () => {
  const computer = await lendComputer()
  const { ask, home, project, order } = computer
  vi.stubEnv('SHELL', '/bin/sh')
  await writeFile(join(home, '.profile'), `PATH="${home}:/usr/bin:/bin"`)
  await writeFile(join(home, 'claude'), '#!/bin/sh\n[ "$1" = auth ] || { pwd; cat; }\n')
  await chmod(join(home, 'claude'), 0o700)
  await connect(computer)
  const task = { prompt: '--version', cwd: project }
  const run = () => order('embedded.quillmar.claude.run.v1', task)
  await computer.allow('projects', [agentId], project)
  expect(await run()).toMatchObject({ error: 'Local tasks are not allowed for this computer' })
  await computer.allow('machine', [], home)
  expect(await run()).toMatchObject({ state: 'completed', result: { text: `${project}\n--version` } })
  expect(await order('embedded.quillmar.codex.run.v1', task)).toMatchObject({
    error: 'Codex is not installed on this computer',
  })
  await vi.waitFor(async () => {
    const providers = [{ state: 'not-installed' }, { provider: 'claude', state: 'ready' }]
    expect(await ask('status')).toMatchObject({ status: { local: { providers } } })
  }, 10_000)
})

test('whoever was not trusted waits for the person, one after another', async () => {
  const computer = await lendComputer()
  const { ask, project, run } = computer
  await connect(computer)
  await computer.allow('projects', [], project)

  const both = [run('echo', 'first'), run('echo', 'second')]
  const first = await question(computer)
  expect(first).toMatchObject({ agentId, agentName: 'Moss', principalName: 'Ada Holm', root: project })
  expect(JSON.parse(first.request)).toMatchObject({ cwd: project })
  expect(await ask({ kind: 'local.decide', id: 'another', decision: 'once' })).toEqual({ ok: false })
  expect(await ask({ kind: 'local.decide', id: first.id, decision: 'deny' })).toMatchObject({ ok: true })
  const second = await question(computer, first)
  await ask({ kind: 'local.decide', id: second.id, decision: 'once' })
  const outcomes = await Promise.all(both)
  expect(outcomes.map(({ state }) => state).toSorted()).toEqual(['completed', 'failed'])

  const named = computer.order('system.run', { command: ['id'], cwd: project }, (work) => ({
    ...work,
    agent_name: 'M'.repeat(20_000),
  }))
  expect(await named).toMatchObject({ error: 'Local request is too large for approval' })

  const withdrawn = run('echo')
  await question(computer, second)
  await computer.allow('projects', [], project)
  expect(await withdrawn).toMatchObject({ error: 'Local permissions changed' })

  // A yes for good also answers what the same agent has asked meanwhile.
  const kept = [run('echo', 'kept'), run('echo', 'too')]
  await ask({ kind: 'local.decide', id: (await question(computer)).id, decision: 'remember' })
  expect(await Promise.all(kept)).toMatchObject([{ state: 'completed' }, { state: 'completed' }])
  await pauseDeviceService(computer.profile, computer.token)
  await connect(computer)
  expect(await run('echo', 'again')).toMatchObject({ state: 'completed' })

  // It was given for one permission of the cloud, and not for the next.
  const revised = computer.order('system.run', { command: ['id'], cwd: project }, ({ admission, ...work }) => ({
    ...work,
    admission: { ...admission, grant_revision: 2 },
  }))
  await ask({ kind: 'local.decide', id: (await question(computer)).id, decision: 'deny' })
  expect(await revised).toMatchObject({ state: 'failed' })
})

test('nobody gives the service orders who does not know its token', async () => {
  const { profile, start } = await lendComputer()
  await start()
  const { scope, endpoint } = profile
  const clientNonce = '0'.repeat(64)
  const socket = connectTo(endpoint)
  socket.write(toLine({ protocol: 1, scope, clientNonce }))
  const [greeting] = (await once(socket, 'data')) as [Buffer]
  const { nonce } = JSON.parse(greeting.toString()) as { nonce: string }
  socket.write(toLine({ protocol: 1, scope, nonce, clientNonce, method: 'status', proof: '0'.repeat(64) }))
  expect(await text(socket)).toBe('')
})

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
    const outcome = run('sh', '-c', `echo $$ > '${file}'; exec sleep 600`)
    const pid = Number(await vi.waitFor(async () => (await readFile(file, 'utf8')).match(/\d+\n/)![0], 10_000))
    record.revoked_at = new Date().toISOString()
    await vi.waitFor(() => expect(isRunning(pid)).toBe(false), 10_000)
    if (record === grant) expect(await outcome).toMatchObject({ state: 'cancelled' })
    record.revoked_at = null
  }
})

test('a service that does not listen is ended all the same', async () => {
  const computer = await lendComputer()
  await connect(computer)
  const pid = await computer.start()
  process.kill(pid, 'SIGSTOP')
  await pauseDeviceService(computer.profile, computer.token)
  expect(isRunning(pid)).toBe(false)
})

test('a service that is slow for some seconds keeps its owner, its question and the answer', async () => {
  const computer = await lendComputer()
  const { profile, token, binding, target, project } = computer
  const lease = await connect(computer)
  await computer.allow('projects', [], project)
  const pid = await computer.start()
  const session = { token: 'token', userId: 'usr_ada', organizationId: binding.organizationId }
  const access = createLocalDeviceAccess({
    binding,
    session,
    target,
    profile,
    token,
    api: createDeviceApi(createServiceClient(profile.apiOrigin, fetch), session),
    credentials: () => session,
    signal: new AbortController().signal,
  })
  const answer = Promise.withResolvers<ApprovalDecision>()
  const prompt = vi.fn((_: LocalApprovalRequest, signal: AbortSignal) => abortable(signal, () => answer.promise))
  const watcher = createLocalApprovalWatcher(access, { setup: async () => null, prompt })
  const watched = watcher.watch().catch(() => undefined)
  const outcome = computer.run('echo', 'hi')
  await vi.waitFor(() => expect(prompt).toHaveBeenCalledOnce(), 10_000)

  process.kill(pid, 'SIGSTOP')
  // A renewal of the owner has failed by then, and a look at the question.
  await pause(4_000)
  answer.resolve('once')
  await pause(3_000)
  process.kill(pid, 'SIGCONT')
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

test('a connection is told as it is', async () => {
  const { cloud, start, ask, binding, target } = await lendComputer()
  const reaches = async (connection: string) => {
    for (;;) {
      const result = await ask('status')
      if (result.ok && result.status.connection === connection) return result.status.control
      await pause(50)
    }
  }
  cloud.faults.set({ unreachable: true })
  await start()
  await ask({ kind: 'connect', intent: target })
  expect(await reaches('disconnected')).toMatchObject({ state: 'reconnecting', retryable: true })
  cloud.faults.clear()
  expect(await reaches('connected')).toMatchObject({ state: 'claiming' })

  const devices = cloud.state.organizations.flatMap((organization) => organization.devices)
  devices.find(({ id }) => id === binding.deviceId)!.revoked_at = new Date().toISOString()
  await ask({ kind: 'connect', intent: target })
  expect(await reaches('stopped')).toMatchObject({ state: 'stopped', retryable: false })
})

test('the cloud takes a signed message once, and only where it was meant', async () => {
  const { profile, identity, target } = await lendComputer()
  const send = async (path: string, changes: object, signature?: string) => {
    const payload = JSON.stringify({
      purpose: 'quillmar-device-work',
      path: '/device-work/result',
      device: target.connection.device_id,
      generation: 1,
      time: Date.now(),
      nonce: '0'.repeat(32),
      body: { operation_id: 'none', state: 'completed' },
      ...changes,
    })
    const body = JSON.stringify({ payload, signature: signature ?? identity.signPayload(payload) })
    return (await fetch(new URL(path, profile.apiOrigin), { method: 'POST', body })).status
  }
  const result = '/device-work/result'
  expect(await send(result, {}, 'AAAA')).toBe(401)
  expect(await send('/device-work/next', {})).toBe(401)
  expect(await send(result, { generation: 2 })).toBe(401)
  expect(await send(result, { time: Date.now() - 3_600_000 })).toBe(401)
  expect(await send(result, {})).toBe(200)
  expect(await send(result, {})).toBe(401)
})
