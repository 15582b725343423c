import { activeRemoval } from '#machine/device/maintenance.ts'
import { ensureProfileInventory } from '#machine/device/inventory.ts'
import { openControlSecretStore } from '../records/control-secret.ts'
import { createDeviceApi, type DeviceApi, isRegistryAnswer } from '../registry/device-api.ts'
import { type DeviceRecord, isDeviceRecord } from '../registry/device-record.ts'
import { DeviceRevokedError } from '../registry/pair-device.ts'
import type { DeviceBinding } from '#machine/device/binding.ts'
import { ensureService, installService } from './install-service.ts'
import { type OwnedDevice, takeDevice } from './owned-device.ts'
import { type ConnectionContext, current, type OrganizationCredentials } from './types.ts'

const registrationLimitMs = 10_000

/** Whether the service still knows this computer as it was connected. */
export async function confirmRegistration(
  api: DeviceApi,
  binding: DeviceBinding,
  signal: AbortSignal,
): Promise<DeviceRecord> {
  const { data } = await api
    .request({
      method: 'GET',
      path: '/{id}',
      params: { id: binding.deviceId },
      signal: AbortSignal.any([signal, AbortSignal.timeout(registrationLimitMs)]),
    })
    .catch(() => ({ data: null }))
  signal.throwIfAborted()
  const device = isRegistryAnswer(data) ? data.device : null
  const isKnown =
    isDeviceRecord(device) &&
    device.id === binding.deviceId &&
    device.native_device_id === binding.nativeDeviceId &&
    device.environment === binding.environment &&
    device.channel === binding.channel
  if (!isKnown) throw new Error('Could not confirm this computer registration. Reconnect when online.')
  if (device.revoked_at !== null) throw new DeviceRevokedError()
  if (device.pairing_generation !== binding.pairingGeneration) {
    throw new Error('This computer registration changed. Open Devices and connect it again.')
  }
  return device
}

/** Brings back the device that was connected last, without pairing. Null when there is none. */
export async function restoreDevice(
  context: ConnectionContext,
  session: OrganizationCredentials,
  lifetime: AbortController,
): Promise<OwnedDevice | null> {
  const { profile, protection, client, owners, preference } = context
  const { signal } = lifetime
  const assertCurrent = () => {
    signal.throwIfAborted()
    if (session.signal.aborted) throw new Error('Your sign-in changed while reconnecting this computer')
  }
  const attempt = { session, lifetime, signal, assertCurrent }
  if (!context.runtime || activeRemoval(profile)) return null
  const stored = await current(attempt, owners.load('owner', signal))
  if (!stored) return null
  const { record } = stored
  const { binding } = record
  if (record.userId !== session.userId || binding.organizationId !== session.organizationId) {
    throw new Error('This computer is paired to another account or organization. Sign out before connecting it here.')
  }
  const api = createDeviceApi(client, session)
  const known = await current(attempt, confirmRegistration(api, binding, signal))
  const registration = await preference.reconcile(known, api, signal, assertCurrent)
  const token = await current(attempt, openControlSecretStore(profile, protection, signal).loadExisting())
  if (token === null) {
    throw new Error('The saved computer connection needs secure storage. Connect this computer again.')
  }
  await current(attempt, ensureProfileInventory(profile))
  const service = { token, entrypoint: await current(attempt, installService(context)) }
  await ensureService(context, service, attempt)
  return takeDevice(context, attempt, { registration, record, service })
}
