import { once } from 'node:events'
import { chmod, mkdir, rm, symlink, writeFile } from 'node:fs/promises'
import { connect as connectTo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
import { pauseDeviceService } from '#machine/device/control-client.ts'
import { type LocalApprovalRequest, toLine } from '#machine/device/control-protocol.ts'
import { pause } from '#shared/clock.ts'
import { agentId, connect, lendComputer, type LentComputer, type Work } from './testing/lent-computer.ts'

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
  const { cloud, project, home, order, run } = computer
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

  cloud.faults.set({ requests: [{ on: 'POST /device-work/result', do: 'answer', status: 429, times: 1 }] })
  expect(await run('echo', 'hi')).toMatchObject({ result: { stdout: 'hi\n' } })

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
    ['Programs outside your selected projects are found by name only', ['system.which', { names: ['link/none/sh'] }]],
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

test('what an agent asked before the computer was removed does not run once it is connected again', async () => {
  const computer = await lendComputer()
  const { ask, binding, cloud, home, order, project, target } = computer
  await connect(computer)
  await computer.allow('machine', [agentId], home)
  const request = { command: ['echo'], cwd: project }
  const begun: Work[] = []
  await order('system.run', request, (work) => (begun.push(work), work))
  const device = cloud.state.organizations[0]!.devices.find(({ id }) => id === binding.deviceId)!
  device.pairing_generation += 1
  const connection = { ...target.connection, pairing_generation: device.pairing_generation }
  expect(await ask({ kind: 'connect', intent: { ...target, connection } })).toMatchObject({ ok: true })
  const waiting = await order('system.run', request, (work) => ({
    ...work,
    admission: { ...work.admission, pairing_generation: binding.pairingGeneration },
  }))
  expect(waiting).toMatchObject({ state: 'failed', error: 'Local tasks are not allowed for this computer' })
  // Whoever hears that it was not allowed would have it done elsewhere too.
  expect(await order('system.run', request, () => begun[0]!)).toMatchObject({
    state: 'completed',
    error: 'The device service ended before it could report the result',
  })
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
  const isShown = (state: string) =>
    vi.waitFor(async () => {
      const providers = [{ state: 'not-installed' }, { provider: 'claude', state }]
      expect(await ask('status')).toMatchObject({ status: { local: { providers } } })
    }, 10_000)
  await isShown('ready')
  // What a desktop starts has a shorter path than the person's terminal.
  expect(await order('system.which', { names: ['claude', 'none'] })).toMatchObject({
    result: { programs: { claude: join(home, 'claude'), none: null } },
  })
  await rm(join(home, 'claude'))
  // Whoever opens the application anew is shown what there is now.
  await computer.own()
  await isShown('not-installed')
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

  // Where no more can be remembered, the yes holds for once.
  await computer.allow('projects', [])
  const trustedAgents = Array.from({ length: 50 }, (_, place) => ({
    principalId: 'usr_ada',
    agentId: `agent_${place}`,
    grantId: `device_grant_${place}`,
    revision: 1,
  }))
  const setup = { binding: computer.binding, roots: [project], access: 'projects', trustedAgents } as const
  expect(await ask({ kind: 'local.configure', ...setup })).toMatchObject({ ok: true })
  const last = run('echo')
  await ask({ kind: 'local.decide', id: (await question(computer)).id, decision: 'remember' })
  expect(await last).toMatchObject({ state: 'completed' })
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
