import { createNodeHostIdentityV1 } from '#machine/device/host-identity.ts'
import { loadNativeIdentity } from '#machine/device/identity.ts'
import { sendControlRequest } from '#machine/device/control-client.ts'
import { reconcileDeviceRemoval } from '#machine/device/maintenance.ts'
import { type DeviceConnectionTarget, normalizeConnectionTarget, validateFreshTarget } from '#machine/device/target.ts'
import { openControlSecretStore } from '../records/control-secret.ts'
import { createDeviceApi, type DeviceApi, isRegistryAnswer } from '../registry/device-api.ts'
import type { ControlDeliveryPreferenceStore } from '../registry/delivery-preference.ts'
import type { DeviceRecord } from '../registry/device-record.ts'
import { createRegistryLookup } from '../registry/find-registration.ts'
import { pairDevice } from '../registry/pair-device.ts'
import type { OrganizationCredentials } from './owner.ts'
import { ensureService, installService } from './install-service.ts'
import { type ConnectionOptions, type Currency, current, type HeldService } from './types.ts'

export interface ConnectRequest {
  /** Begun by the application itself: it asks nothing, and gives up quietly where there is nothing to connect to. */
  readonly isAutomatic: boolean
  readonly allowReconnect: boolean
}

export interface PairedService {
  readonly device: DeviceRecord
  readonly api: DeviceApi
  readonly service: HeldService
}

const supported = { platforms: ['darwin', 'win32', 'linux'], architectures: ['arm64', 'x64'] }

export function assertSupportedComputer(): void {
  if (!supported.platforms.includes(process.platform) || !supported.architectures.includes(process.arch)) {
    throw new Error('This computer is not supported')
  }
}

async function pair(
  options: ConnectionOptions,
  session: OrganizationCredentials,
  api: DeviceApi,
  request: ConnectRequest,
  currency: Currency,
): Promise<DeviceRecord | null> {
  const { profile, name } = options
  const { signal, assertCurrent } = currency
  const lookup = createRegistryLookup(api, profile.channel, signal, assertCurrent)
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
        create: (stateDirectory) => createNodeHostIdentityV1({ stateDirectory, signal }),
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
  { signal }: Currency,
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
export async function connectService(
  options: ConnectionOptions,
  session: OrganizationCredentials,
  preference: ControlDeliveryPreferenceStore,
  request: ConnectRequest,
  currency: Currency,
  /** From here on a failure leaves a service behind, which the caller ends. */
  started: (token: string) => void,
): Promise<PairedService | null> {
  const { profile, protection } = options
  const api = createDeviceApi(options.client, session)
  const paired = await current(currency, pair(options, session, api, request, currency))
  if (!paired) return null
  const device = await preference.reconcile(paired, api, currency.signal, currency.assertCurrent)
  const entrypoint = await current(currency, installService(options))
  const token = await current(currency, openControlSecretStore(profile, protection, currency.signal).loadOrCreate())
  // One of a newer version refuses, and goes on for its own window.
  await ensureService(options, { token, entrypoint }, currency)
  started(token)
  const intent = await current(currency, askForTarget(api, device, currency))
  const { ok } = await current(currency, sendControlRequest(profile, token, { kind: 'connect', intent }))
  if (!ok) throw new Error('Could not connect this computer')
  return { device, api, service: { token, entrypoint, target: normalizeConnectionTarget(intent) } }
}
