import { chmod, readdir, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { LocalDeviceStatus } from '#shared/device-status.ts'
import type { LocalHostRequester } from '#shared/local-agents/methods.ts'
import { makeTemporaryFolder } from '../testing/temporary-folder.ts'
import type { MacComputerAccess, SessionState } from './access.ts'
import { createMacComputerControl } from './control.ts'
import { startComputerDriver } from './driver-host.ts'
import { createComputerOwner } from './owner.ts'

/** Listens where it is told to, and ends when its input does or, being stubborn, only when it is killed. */
const program = (isStubborn: boolean) => `#!${process.execPath}
const { createServer } = require('node:net')
createServer().listen(process.argv[process.argv.indexOf('--socket') + 1])
process.stdin.resume()
${isStubborn ? "process.on('SIGTERM', () => undefined)" : "process.stdin.on('end', () => process.exit())"}
`

async function openMac({ isStubborn = false } = {}) {
  const executable = join(await makeTemporaryFolder(), 'driver')
  await writeFile(executable, program(isStubborn))
  await chmod(executable, 0o755)
  const listeners = new Set<() => void>()
  const mac = { state: 'available' as SessionState, screenRecording: true, started: 0 }
  const permissions = () => ({ accessibility: true, screenRecording: mac.screenRecording })
  const access: MacComputerAccess = {
    permissions,
    session: {
      state: () => mac.state,
      subscribe(listener) {
        listeners.add(listener)
        return () => listeners.delete(listener)
      },
    },
    open(lifetime) {
      mac.started += 1
      return startComputerDriver({ ...lifetime, executable, bundleId: 'example.mac', permissions })
    },
  }
  const enter = (state: SessionState) => {
    mac.state = state
    for (const listener of [...listeners]) listener()
  }
  return { mac, access, enter }
}

const folders = async () => (await readdir(tmpdir())).filter((name) => name.startsWith('quillmar-cua-'))
const binding = {
  organizationId: 'org_tern',
  deviceId: 'device_registration_1',
  nativeDeviceId: 'a'.repeat(64),
  pairingGeneration: 1,
  environment: 'demo',
  channel: 'dev',
} as const
const wanted: LocalDeviceStatus = {
  binding,
  enabled: true,
  access: 'machine',
  roots: [],
  computer: { state: 'ready', enabled: true, canResume: false, permissions: {} },
}

test('the driver runs while it is wanted and the session is open, and starts anew after a lock', async () => {
  const before = await folders()
  const { mac, access, enter } = await openMac()
  const lease = { binding, signal: new AbortController().signal, assertCurrent: () => undefined }
  const owner = createComputerOwner({ ...access, ...lease })
  expect(owner.observation()).toMatchObject({ state: 'unavailable' })
  await owner.observe(wanted)
  expect(owner.observation()).toMatchObject({ state: 'ready', endpoint: { v: 1 } })
  enter('locked')
  expect(owner.observation()).toMatchObject({ state: 'locked' })
  enter('available')
  await vi.waitFor(() => expect(owner.observation().state).toBe('ready'), 5_000)
  mac.screenRecording = false
  expect(owner.observation()).toMatchObject({ state: 'permission-required', screenRecording: false })
  mac.screenRecording = true
  await owner.observe({ ...wanted, binding: { ...binding, pairingGeneration: 2 } })
  expect(owner.observation()).toMatchObject({ state: 'unavailable' })
  await owner.close()
  expect(mac.started).toBe(2)
  expect(await folders()).toEqual(before)
})

test('a driver that does not end by itself is killed, and one that fails to start leaves nothing', async () => {
  const before = await folders()
  const { access } = await openMac({ isStubborn: true })
  const lifetime = new AbortController()
  const driver = await access.open({ signal: lifetime.signal, assertCurrent: () => undefined })
  lifetime.abort()
  expect(driver.assertCurrent).toThrow('Computer driver is unavailable')
  await driver.close()
  let checks = 0
  const overtaken = () => {
    checks += 1
    if (checks > 4) throw new Error('overtaken')
  }
  const { signal } = new AbortController()
  await expect(access.open({ signal, assertCurrent: overtaken })).rejects.toThrow('overtaken')
  expect(await folders()).toEqual(before)
})

test('Local conversations share one driver, which ends with the session', async () => {
  const { mac, access, enter } = await openMac()
  const configured: unknown[] = []
  const host = {
    async request(method: string, input: { endpoint?: unknown }) {
      if (method === 'openClawComputer') return configured.at(-1) ? 'enabled' : 'off'
      configured.push(input.endpoint)
      return input.endpoint ? 'connection-1' : null
    },
  } as unknown as LocalHostRequester
  const control = createMacComputerControl(access)
  mac.screenRecording = false
  expect(await control.status(host, 'one')).toBe('permission-required')
  await expect(control.change(host, 'one', true)).rejects.toThrow('Allow Accessibility')
  mac.screenRecording = true
  const turningOn = control.change(host, 'one', true)
  await expect(control.change(host, 'two', true)).rejects.toThrow('already changing')
  await turningOn
  await control.change(host, 'two', true)
  expect(mac.started).toBe(1)
  await control.closeConnection('another')
  expect(await control.status(host, 'one')).toBe('enabled')
  enter('sleeping')
  expect(await control.status(host, 'one')).toBe('stopping')
  await vi.waitFor(async () => expect(await control.status(host, 'one')).toBe('session-unavailable'), 5_000)
  expect(configured.at(-1)).toBe(null)
})
