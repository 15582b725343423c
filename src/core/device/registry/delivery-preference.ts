import { join } from 'node:path'
import { type DeviceBinding, hasExactly, isDeviceId, isGeneration } from '#machine/device/binding.ts'
import { ensureProfileInventory } from '#machine/device/inventory.ts'
import type { DeviceProfile } from '#machine/device/profile.ts'
import { isMissing, readPrivateFile, writePrivateFile } from '#machine/private-files.ts'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { createSerialQueue } from '#shared/serial-queue.ts'
import { type DeviceApi, isRegistryAnswer } from './device-api.ts'
import { type DeviceRecord, isDeliveryPolicy, isDeviceRecord } from './device-record.ts'

/** What the person last chose for messages to agents on this computer, as far as this computer knows. */
interface ControlDeliveryPreference {
  readonly version: 1
  readonly deviceId: string
  readonly pairingGeneration: number
  /** Of the service's policy on which the choice was based. */
  readonly observedVersion: number
  readonly restricted: boolean
}

type PolicySource = Pick<DeviceRecord, 'id' | 'pairing_generation' | 'control_delivery_policy'>

export interface ControlDeliveryPreferenceStore {
  /** Before the person's change is sent. Throws when it is based on something older. */
  stage(device: PolicySource, assertCurrent: () => void): Promise<void>
  observe(device: PolicySource, assertCurrent: () => void): Promise<void>
  /** Sends a choice again that never reached the service, and gives the record to go on with. */
  reconcile(device: DeviceRecord, api: DeviceApi, signal: AbortSignal, assertCurrent: () => void): Promise<DeviceRecord>
}

function preferenceOf({ id, pairing_generation: generation, control_delivery_policy: policy }: PolicySource) {
  if (!isDeviceId(id) || !isGeneration(generation) || !isDeliveryPolicy(policy)) {
    throw new Error("Could not confirm this computer's Control setting")
  }
  const { restricted, version } = policy
  return { version: 1, deviceId: id, pairingGeneration: generation, observedVersion: version, restricted } as const
}

/** Below zero when `first` is older. Only for the same registration. */
const compareAge = (first: ControlDeliveryPreference, second: ControlDeliveryPreference): number =>
  first.pairingGeneration - second.pairingGeneration || first.observedVersion - second.observedVersion

/** What may pass, such as a sign-in that has just ended, is none. */
const isRefusal = (status: number) => status >= 400 && status < 500 && ![401, 408, 429].includes(status)

const members = ['version', 'deviceId', 'pairingGeneration', 'observedVersion', 'restricted']

export function createControlDeliveryPreferenceStore(profile: DeviceProfile): ControlDeliveryPreferenceStore {
  const file = join(profile.dataDirectory, 'control-delivery-preference.json')
  const steps = createSerialQueue()

  async function read(): Promise<ControlDeliveryPreference | null> {
    let content: Buffer
    try {
      content = await readPrivateFile(file, { maxBytes: 2048, unsafe: 'Unsafe Control preference storage' })
    } catch (error) {
      if (isMissing(error)) return null
      throw error
    }
    const saved = parseJson(content.toString())
    const isValid =
      isObject(saved) &&
      hasExactly(saved, members) &&
      saved.version === 1 &&
      isDeviceId(saved.deviceId) &&
      isGeneration(saved.pairingGeneration) &&
      isGeneration(saved.observedVersion) &&
      typeof saved.restricted === 'boolean'
    if (!isValid) throw new Error('Invalid saved Control preference')
    return saved as unknown as ControlDeliveryPreference
  }

  async function write(preference: ControlDeliveryPreference, assertCurrent: () => void): Promise<void> {
    await ensureProfileInventory(profile)
    assertCurrent()
    await writePrivateFile(file, JSON.stringify(preference))
    assertCurrent()
  }

  /** The saved choice, and how its age compares when it is for the same registration. */
  async function compareWithSaved(wanted: ControlDeliveryPreference, assertCurrent: () => void) {
    assertCurrent()
    const saved = await read()
    assertCurrent()
    const age = saved?.deviceId === wanted.deviceId ? compareAge(saved, wanted) : null
    return { saved, age }
  }

  return {
    async stage(device, assertCurrent) {
      const wanted = preferenceOf(device)
      return steps.run(async () => {
        const { age } = await compareWithSaved(wanted, assertCurrent)
        if (age !== null && age > 0) {
          throw new Error('The computer setting changed. Refresh Devices before changing it.')
        }
        await write(wanted, assertCurrent)
      })
    },
    async observe(device, assertCurrent) {
      if (!device.control_delivery_policy) return
      const observed = preferenceOf(device)
      return steps.run(async () => {
        const { age } = await compareWithSaved(observed, assertCurrent)
        if (age === null || age < 0) await write(observed, assertCurrent)
      })
    },
    async reconcile(device, api, signal, assertCurrent) {
      // Not every service lets people restrict them.
      if (!device.control_delivery_policy) return device
      const observed = preferenceOf(device)
      return steps.run(async () => {
        const { saved, age } = await compareWithSaved(observed, assertCurrent)
        if (age !== null && age > 0) {
          throw new Error('The computer setting changed. Refresh Devices before connecting.')
        }
        // The last registration may have been somebody else's: it closes one that nobody has set, and opens none.
        const isCarriedOver = age === null && saved?.restricted === true && observed.observedVersion === 1
        const restricted = saved && (age === 0 || isCarriedOver) ? saved.restricted : observed.restricted
        await write({ ...observed, restricted }, assertCurrent)
        if (restricted === observed.restricted) return device

        const { data, status } = await api.request({
          method: 'POST',
          path: '/{id}/control_delivery_policy',
          params: { id: device.id },
          body: { restricted, version: observed.observedVersion },
          signal,
        })
        assertCurrent()
        if (age === 0 && isRefusal(status)) {
          // Sent again for ever, it would keep this computer from connecting.
          await write(observed, assertCurrent)
          return device
        }
        const changed = isRegistryAnswer(data) ? data.device : null
        const isConfirmed =
          isDeviceRecord(changed) &&
          isSameRegistration(changed, device) &&
          changed.control_delivery_policy?.restricted === restricted &&
          changed.control_delivery_policy.version === observed.observedVersion + 1
        if (!isConfirmed) {
          throw new Error('The computer setting is unconfirmed. Refresh Devices before connecting.')
        }
        await write(preferenceOf(changed), assertCurrent)
        return changed
      })
    },
  }
}

const isSameRegistration = (first: DeviceRecord, second: DeviceRecord): boolean =>
  first.revoked_at === null &&
  (['id', 'native_device_id', 'environment', 'channel', 'pairing_generation'] as const).every(
    (member) => first[member] === second[member],
  )

/** Whether a record is this computer as it is registered now. */
export const isOwnRecord = (device: unknown, binding: DeviceBinding): device is DeviceRecord =>
  isDeviceRecord(device) &&
  device.revoked_at === null &&
  device.id === binding.deviceId &&
  device.native_device_id === binding.nativeDeviceId &&
  device.pairing_generation === binding.pairingGeneration &&
  device.environment === binding.environment &&
  device.channel === binding.channel
