import { activeRemoval } from '#machine/device/maintenance.ts'
import { ensureProfileInventory } from '#machine/device/inventory.ts'
import { openControlSecretStore } from '../records/control-secret.ts'
import type { DeviceOwnerStore } from '../records/owner-store.ts'
import type { ControlDeliveryPreferenceStore } from '../registry/delivery-preference.ts'
import { createDeviceApi, type DeviceApi, isRegistryAnswer } from '../registry/device-api.ts'
import { type DeviceRecord, isDeviceRecord } from '../registry/device-record.ts'
import { DeviceRevokedError } from '../registry/pair-device.ts'
import type { DeviceBinding } from '#machine/device/binding.ts'
import { ensureService, installService } from './install-service.ts'
import { openForegroundLease, openLocalAccess, organizationSession } from './owner.ts'
import { type ConnectionOptions, type Currency, current, type OwnedDevice } from './types.ts'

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
export async function loadSavedConnection(
  options: ConnectionOptions,
  owners: DeviceOwnerStore,
  preference: ControlDeliveryPreferenceStore,
  currency: Currency,
  lost: () => void,
): Promise<OwnedDevice | null> {
  const { profile, protection } = options
  const { signal, assertCurrent } = currency
  const session = organizationSession(options.credentials())
  if (!session || !options.runtime || activeRemoval(profile)) return null
  const stored = await current(currency, owners.load('owner', signal))
  if (!stored) return null
  const { record } = stored
  const { binding, target } = record
  if (record.userId !== session.userId || binding.organizationId !== session.organizationId) {
    throw new Error('This computer is paired to another account or organization. Sign out before connecting it here.')
  }
  const api = createDeviceApi(options.client, session)
  const device = await current(currency, confirmRegistration(api, binding, signal))
  await preference.reconcile(device, api, signal, assertCurrent)
  const token = await current(currency, openControlSecretStore(profile, protection, signal).loadExisting())
  if (token === null) {
    throw new Error('The saved computer connection needs secure storage. Connect this computer again.')
  }
  await current(currency, ensureProfileInventory(profile))
  const entrypoint = await current(currency, installService(options))
  await ensureService(options, { token, entrypoint }, currency)
  const service = { token, entrypoint, target }
  const local = openLocalAccess(options, session, api, binding, service, signal)
  const lease = await openForegroundLease(options, binding, service, signal, local.assertCurrent, lost)
  try {
    signal.throwIfAborted()
    assertCurrent()
  } catch (error) {
    await lease.close()
    throw error
  }
  return { record, local, service, lease }
}
