import { randomBytes } from 'node:crypto'
import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished } from 'vitest'
import type { ControlMethod, ControlResult } from '#machine/device/control-protocol.ts'
import { isServiceAbsent, sendControlRequest } from '#machine/device/control-client.ts'
import type { DeviceBinding } from '#machine/device/binding.ts'
import { createNodeHostIdentityV1, type NativeIdentity } from '#machine/device/host-identity.ts'
import { loadNativeIdentity } from '#machine/device/identity.ts'
import { createDeviceProfile, type DeviceProfile } from '#machine/device/profile.ts'
import type { DeviceConnectionTarget } from '#machine/device/target.ts'
import { pause } from '#shared/clock.ts'
import { ensureCurrentDeviceService } from '#core/device/service/current-service.ts'
import { openOwnerLease, type OwnerLease } from '#core/device/service/owner-lease.ts'
import type { FindProxy } from '#core/service/proxies.ts'
import { createStandInService, type StandInService } from '../create-service.ts'
import type { CommandOrder, WorkOutcome } from '../device-work.ts'
import { signIn } from './sign-in.ts'

export type Work = Parameters<NonNullable<Parameters<StandInService['deviceWork']['order']>[1]>>[0]

const organizationId = 'org_tern'
const userId = 'usr_ada'
export const agentId = 'agent_moss'

export interface LentComputer {
  readonly cloud: StandInService
  readonly profile: DeviceProfile
  readonly token: string
  readonly identity: NativeIdentity
  readonly binding: DeviceBinding
  readonly target: DeviceConnectionTarget
  /** Folders of the person: the home, and a project in it. */
  readonly home: string
  readonly project: string
  /** Starts the service when none runs, and gives its process. */
  start(findProxy?: FindProxy): Promise<number>
  own(): Promise<OwnerLease>
  ask(method: ControlMethod): Promise<ControlResult>
  /** Saves what agents may do, and which of them are trusted from the start. */
  allow(access: 'projects' | 'machine', agents: readonly string[], ...roots: string[]): Promise<ControlResult>
  order(command: string, parameters: object, change?: (work: Work) => Work): Promise<WorkOutcome>
  run(...command: string[]): Promise<WorkOutcome>
}

async function openDevices(cloud: StandInService, origin: string) {
  const token = await signIn(cloud, origin)
  return async (path: string, body: object) => {
    const response = await fetch(new URL(`/api/v1/organizations/${organizationId}/devices${path}`, origin), {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    })
    if (!response.ok) throw new Error(`${path}: ${response.status} ${await response.text()}`)
    return (await response.json()) as Record<string, any>
  }
}

/** A computer with a home of its own, registered with a real service, and no process left after the test. */
export async function lendComputer(): Promise<LentComputer> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'quillmar-device-test-')))
  const home = join(folder, 'home')
  const project = join(home, 'project')
  await mkdir(project, { recursive: true })
  process.env.HOME = home
  const cloud = createStandInService()
  const { origin, close } = await cloud.listen()
  const place = { appData: join(folder, 'data'), channel: 'dev', apiOrigin: origin } as const
  await mkdir(place.appData)
  const profile = createDeviceProfile(place)
  const token = randomBytes(32).toString('hex')
  const ending = new AbortController()

  const devices = await openDevices(cloud, origin)
  const identity = await loadNativeIdentity({
    profile,
    userId,
    organizationId,
    assertCurrent: () => undefined,
    create: (stateDirectory) => createNodeHostIdentityV1({ stateDirectory, token }),
    registered: async () => false,
  })
  const { pairing } = await devices('/pairings', {
    name: 'Test computer',
    platform: 'linux',
    architecture: 'x64',
    channel: 'dev',
    public_key: identity.publicKey,
  })
  const signature = identity.signPayload(pairing.payload)
  const { device } = await devices(`/pairings/${pairing.id}/complete`, { token: pairing.token, signature })
  await devices(`/${device.id}/grants`, { agent_id: agentId, capabilities: ['processes', 'harnesses'] })
  const { connection } = await devices(`/${device.id}/desktop_connection`, { transport: 'https-control-v1' })
  const target: DeviceConnectionTarget = { organizationId, connection }
  const binding: DeviceBinding = {
    organizationId,
    deviceId: device.id,
    nativeDeviceId: device.native_device_id,
    pairingGeneration: device.pairing_generation,
    environment: device.environment,
    channel: 'dev',
  }

  const started = new Set<number>()
  const ask = (method: ControlMethod) => sendControlRequest(profile, token, method)
  onTestFinished(async () => {
    ending.abort()
    await ask('stop').catch((error: unknown) => {
      if (!isServiceAbsent(error)) for (const pid of started) process.kill(pid, 'SIGKILL')
    })
    await close()
    await pause(100)
    await rm(folder, { recursive: true, force: true })
    await rm(profile.runtimeDirectory, { recursive: true, force: true })
  })

  const order = (command: string, parameters: object, change?: (work: Work) => Work) => {
    const wanted: CommandOrder = { deviceId: device.id, agentId, command, parameters }
    return cloud.deviceWork.order(wanted, change)
  }
  return {
    cloud,
    profile,
    token,
    identity,
    binding,
    target,
    home,
    project,
    async start(findProxy = async () => null) {
      const { pid } = await ensureCurrentDeviceService(
        {
          ...place,
          token,
          executable: process.execPath,
          entrypoint: fileURLToPath(new URL('../../src/runtime/main.ts', import.meta.url)),
          findProxy,
          signal: ending.signal,
        },
        () => undefined,
      )
      started.add(pid)
      return pid
    },
    own: () =>
      openOwnerLease({
        profile,
        token,
        role: 'foreground',
        id: randomBytes(32).toString('hex'),
        target,
        binding,
        signal: ending.signal,
        assertCurrent: () => undefined,
      }),
    ask,
    allow(access, agents, ...roots) {
      const grants = cloud.state.organizations.flatMap(({ deviceGrants }) => deviceGrants)
      const trustedAgents = grants
        .filter((grant) => agents.includes(grant.agent_id))
        .map(({ id, revision, agent_id, principal_id }) => ({
          principalId: principal_id,
          agentId: agent_id,
          grantId: id,
          revision,
        }))
      return ask({ kind: 'local.configure', binding, roots, access, trustedAgents })
    },
    order,
    run: (...command) => order('system.run', { command, cwd: project }),
  }
}

/** Connects it to the cloud as the application does, which owns its service from then on. */
export async function connect(computer: LentComputer) {
  await computer.start()
  expect(await computer.ask({ kind: 'connect', intent: computer.target })).toMatchObject({ ok: true })
  return computer.own()
}
