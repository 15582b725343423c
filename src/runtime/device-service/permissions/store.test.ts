import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeTemporaryFolder } from '#machine/testing/temporary-folder.ts'
import { type DeviceBinding, invocationHash } from '#machine/device/binding.ts'
import { createAdmissions } from './admission.ts'
import { createMachineAuthorities } from './authority.ts'
import { openLocalPermissions } from './store.ts'

const binding: DeviceBinding = {
  organizationId: 'org_tern',
  deviceId: 'device_registration_1',
  nativeDeviceId: 'a'.repeat(64),
  pairingGeneration: 1,
  environment: 'demo',
  channel: 'dev',
}
const agent = (name: string) => ({
  principalId: 'usr_ada',
  agentId: `agent_${name}`,
  grantId: `device_grant_${name}`,
  revision: 1,
})

async function openStore() {
  const folder = await makeTemporaryFolder()
  const [first, second] = [join(folder, 'first'), join(folder, 'second')]
  await Promise.all([first, second].map((path) => mkdir(path)))
  const file = join(folder, 'store', 'local-permissions.json')
  const store = await openLocalPermissions(file)
  return { store, file, first, second, authorities: createMachineAuthorities(store.state) }
}

/** Another folder takes its name. */
async function replaceFolder(path: string): Promise<void> {
  await rename(path, `${path}-before`)
  await mkdir(path)
}

/** As a start of the machine does that finds its file systems in another order. */
async function renumberFileSystems(file: string): Promise<void> {
  await writeFile(file, (await readFile(file, 'utf8')).replaceAll(/"device":"\d+"/g, '"device":"1"'))
}

test('what was remembered holds for the same folders of the same registration', async () => {
  const { store, file, first, second } = await openStore()
  const trustedAgents = [agent('moss')]
  const setup = { binding, folders: [first, `${second}/../second`, second], access: 'projects' } as const
  await store.configure({ ...setup, trustedAgents })
  expect(store.snapshot()!.rules.map(({ root }) => root)).toEqual([first, second])

  await replaceFolder(second)
  await store.configure(setup)
  expect(store.snapshot()!.rules.map(({ root }) => root)).toEqual([first])
  expect((await openLocalPermissions(file)).snapshot()).toEqual(store.snapshot())

  await renumberFileSystems(file)
  const restarted = await openLocalPermissions(file)
  await restarted.configure(setup)
  expect(restarted.snapshot()).toEqual(store.snapshot())

  const many = Array.from({ length: 50 }, (_, place) => agent(String(place)))
  await expect(store.preview({ ...setup, trustedAgents: many })).rejects.toThrow('Too many remembered permissions')
  for (const revision of [1, 2]) {
    const revised = many.slice(0, 20).map((one) => ({ ...one, revision }))
    await store.configure({ ...setup, folders: [first, second], trustedAgents: revised })
  }
  await store.configure({ ...setup, binding: { ...binding, pairingGeneration: 2 } })
  expect(store.snapshot()!.rules).toEqual([])

  const older = store.configure({ ...setup, trustedAgents })
  const newer = store.configure({ ...setup, folders: [] })
  await expect(older).rejects.toThrow('Local permissions changed')
  await newer
  expect(store.snapshot()!.roots).toEqual([])
})

test('access to the machine ends with every change of its setup or its folder', async () => {
  const { store, file, first, authorities } = await openStore()
  const { machineAuthority, computerAuthority, setComputerEnabled } = authorities
  await expect(machineAuthority(binding)).rejects.toMatchObject({ reason: 'off' })
  await store.configure({ binding, folders: [first], access: 'machine' })
  const other = { ...binding, pairingGeneration: 2 }
  await expect(machineAuthority(other)).rejects.toMatchObject({ reason: 'pairing_changed' })

  const before = await machineAuthority(binding)
  await replaceFolder(first)
  expect(() => before.assertCurrent()).toThrow('Paired machine directory changed')
  const after = await machineAuthority(binding)
  expect(before.signal.aborted).toBe(true)
  after.assertCurrent()

  const computer = await computerAuthority(binding)
  await rm(join(file, '..'), { recursive: true })
  await expect(setComputerEnabled(binding, false)).rejects.toThrow('ENOENT')
  expect(computer.signal.aborted).toBe(true)
  await expect(computerAuthority(binding)).rejects.toThrow('Computer control is paused on this computer')

  await rm(first, { recursive: true })
  await expect(machineAuthority(binding)).rejects.toMatchObject({ reason: 'folder_missing' })
  store.close()
  expect(after.signal.aborted).toBe(true)
  expect(() => store.snapshot()).toThrow('Local permissions are closed')
})

test('a yes in a conversation with Codex allows the same there again, and no other command', async () => {
  const { store, file, first } = await openStore()
  await store.configure({ binding, folders: [first], access: 'projects' })
  await renumberFileSystems(file)
  const { state } = await openLocalPermissions(file)
  const { inspect } = createAdmissions(state, createMachineAuthorities(state))
  const ask = (command: string, parameters: object) => {
    const invocation = {
      id: 'invocation',
      nodeId: binding.nativeDeviceId,
      command,
      paramsJSON: JSON.stringify(parameters),
    }
    const { principalId, agentId, grantId, revision } = agent('moss')
    const admission = {
      organization_id: binding.organizationId,
      device_id: binding.deviceId,
      native_device_id: binding.nativeDeviceId,
      pairing_generation: binding.pairingGeneration,
      environment: binding.environment,
      channel: binding.channel,
      capability: 'processes',
      invocation_id: invocation.id,
      command,
      request_hash: invocationHash(invocation),
      principal_id: principalId,
      agent_id: agentId,
      grant_id: grantId,
      grant_revision: revision,
    }
    return inspect(invocation, admission, first)
  }
  const rename = await ask('threads.rename', { thread_id: 't1', name: 'Fix login' })
  expect(rename.request).toMatch(/^Rename a Codex conversation\n/)
  const run = await ask('system.run', { command: ['id'], cwd: first })
  const start = await ask('turns.start', { thread_id: 't1', text: 'Go on' })
  const remembered = () => [rename, start, run].map((admission) => admission.remembered)
  await rename.remember()
  expect(remembered()).toEqual([true, false, false])
  await run.remember()
  expect(remembered()).toEqual([true, true, true])
})
