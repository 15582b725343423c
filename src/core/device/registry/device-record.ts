import { isDigest } from '#machine/digest.ts'
import { type DeviceBinding, isDeviceId, isGeneration } from '#machine/device/binding.ts'
import { isObject, isSafeCount } from '#shared/checks.ts'
import type { Channel } from '#shared/channel-identity.ts'

export interface DeliveryPolicy {
  readonly restricted: boolean
  readonly version: number
}

/** A computer as the service registered it. Members that only screens read are passed on as they came. */
export interface DeviceRecord {
  readonly id: string
  readonly name: string
  readonly platform: string
  readonly architecture: string
  readonly channel: Channel
  readonly environment: string
  readonly native_device_id: string
  readonly pairing_generation: number
  /** Null while it holds. */
  readonly revoked_at: string | null
  readonly control_delivery_policy?: DeliveryPolicy
}

const textMembers = ['name', 'platform', 'architecture', 'channel', 'environment'] as const

export const isDeviceRecord = (value: unknown): value is DeviceRecord =>
  isObject(value) &&
  isDeviceId(value.id) &&
  textMembers.every((member) => typeof value[member] === 'string') &&
  isDigest(value.native_device_id) &&
  isGeneration(value.pairing_generation) &&
  (value.revoked_at === null || typeof value.revoked_at === 'string')

export const isDeliveryPolicy = (value: unknown): value is DeliveryPolicy =>
  isObject(value) && typeof value.restricted === 'boolean' && isSafeCount(value.version) && value.version >= 1

export const bindingOf = (device: DeviceRecord, organizationId: string): DeviceBinding => ({
  organizationId,
  deviceId: device.id,
  nativeDeviceId: device.native_device_id,
  pairingGeneration: device.pairing_generation,
  environment: device.environment,
  channel: device.channel,
})
