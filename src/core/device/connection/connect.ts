import { createNodeHostIdentityV1 } from '#machine/device/host-identity.ts'
import { loadNativeIdentity } from '#machine/device/identity.ts'
import { askPatiently } from '#machine/device/control-client.ts'
import {
  activeRemoval,
  assertChannelGeneration,
  channelGeneration,
  reconcileDeviceRemoval,
} from '#machine/device/maintenance.ts'
import { type DeviceConnectionTarget, normalizeConnectionTarget, validateFreshTarget } from '#machine/device/target.ts'
import { openControlSecretStore } from '../records/control-secret.ts'
import { createDeviceApi, type DeviceApi, isRegistryAnswer } from '../registry/device-api.ts'
import { bindingOf, type DeviceRecord } from '../registry/device-record.ts'
import { createRegistryLookup } from '../registry/find-registration.ts'
import { pairDevice } from '../registry/pair-device.ts'
import { ensureService, installService } from './install-service.ts'
import { type Attempt, type OwnedDevice, takeDevice } from './owned-device.ts'
import { type ConnectionContext, type ConnectionOptions, current, type OrganizationCredentials } from './types.ts'

export interface ConnectRequest {
  /** Begun by the application itself: it asks nothing, and gives up quietly where there is nothing to connect to. */
  readonly isAutomatic: boolean
  readonly allowReconnect: boolean
}

const supported = { platforms: ['darwin', 'win32', 'linux'], architectures: ['arm64', 'x64'] }

export function assertSupportedComputer(): void {
  if (!supported.platforms.includes(process.platform) || !supported.architectures.includes(process.arch)) {
    throw new Error('This computer is not supported')
  }
}

async function pair(
  options: ConnectionOptions,
  api: DeviceApi,
  request: ConnectRequest,
  { session, signal, assertCurrent }: Attempt,
): Promise<DeviceRecord | null> {
  const { profile, protection, name } = options
  const lookup = createRegistryLookup(api, profile.channel, signal, assertCurrent)
  const secrets = openControlSecretStore(profile, protection, signal)
  if (request.isAutomatic && !(await lookup.isAvailable())) return null
  return pairDevice({
    api,
    userId: session.userId,
    metadata: {
      name: name.slice(0, 100) || 'My computer',
      platform: process.platform,
      architecture: process.arch,
      channel: profile.channel,
    },
    allowReconnect: request.allowReconnect,
    signal,
    assertCurrent,
    confirm: () =>
      reconcileDeviceRemoval(profile, async () => {
        signal.throwIfAborted()
        assertCurrent()
        return true
      }),
    identity: () =>
      loadNativeIdentity({
        profile,
        userId: session.userId,
        organizationId: session.organizationId,
        assertCurrent,
        create: async (stateDirectory) =>
          createNodeHostIdentityV1({ stateDirectory, token: await secrets.loadOrCreate(), signal }),
        registered: async ({ deviceId }) => (await lookup.find(deviceId)) !== null,
      }),
    findRegistration: lookup.find,
    now: Date.now,
  })
}

/** What the device service needs to reach the cloud as this computer. */
async function askForTarget(
  api: DeviceApi,
  device: DeviceRecord,
  signal: AbortSignal,
): Promise<DeviceConnectionTarget> {
  const { data } = await api.request({
    method: 'POST',
    path: '/{id}/desktop_connection',
    params: { id: device.id },
    body: { transport: 'https-control-v1' },
    signal,
  })
  if (!isRegistryAnswer(data)) {
    throw new Error('This computer is registered, but its cloud connection is unavailable')
  }
  const target: unknown = { organizationId: api.organizationId, connection: data.connection }
  validateFreshTarget(target, Date.now())
  const { connection } = target
  const isSame =
    connection.device_id === device.id &&
    connection.native_device_id === device.native_device_id &&
    connection.pairing_generation === device.pairing_generation
  if (!isSame) throw new Error('Device connection registration changed')
  return target
}

/** Registers this computer and has its device service connect. Null when there is nothing to connect to. */
export async function connectDevice(
  context: ConnectionContext,
  request: ConnectRequest,
  session: OrganizationCredentials,
  lifetime: AbortController,
): Promise<OwnedDevice | null> {
  const { profile, protection, client, owners, preference } = context
  const { signal } = lifetime
  if (request.isAutomatic && activeRemoval(profile)) return null
  const noted = channelGeneration(profile)
  const assertCurrent = () => {
    signal.throwIfAborted()
    if (request.isAutomatic) assertChannelGeneration(profile, noted)
    if (session.signal.aborted) throw new Error('Your sign-in changed. Open Devices and try again.')
  }
  const attempt = { session, lifetime, signal, assertCurrent }
  const api = createDeviceApi(client, session)
  const paired = await current(attempt, pair(context, api, request, attempt))
  if (!paired) return null
  const registration = await preference.reconcile(paired, api, signal, assertCurrent)
  const entrypoint = await current(attempt, installService(context))
  const token = await current(attempt, openControlSecretStore(profile, protection, signal).loadOrCreate())
  const service = { token, entrypoint }
  // One of a newer version refuses, and goes on for its own window.
  await ensureService(context, service, attempt)
  try {
    const intent = await current(attempt, askForTarget(api, registration, signal))
    const { ok } = await current(attempt, askPatiently(profile, token, { kind: 'connect', intent }, signal))
    if (!ok) throw new Error('Could not connect this computer')
    const { userId, organizationId } = session
    const binding = bindingOf(registration, organizationId)
    const record = {
      version: 1,
      scope: profile.scope,
      userId,
      target: normalizeConnectionTarget(intent),
      binding,
    } as const
    const device = await takeDevice(context, attempt, { registration, record, service })
    await owners.save('owner', record, assertCurrent, signal)
    return device
  } catch (error) {
    lifetime.abort(error)
    await context.stopUnused(service, signal)
    throw error
  }
}
