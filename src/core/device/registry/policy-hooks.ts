import type { BridgedRequest } from '#bridge/records.ts'
import { type DeviceBinding, hasExactly } from '#machine/device/binding.ts'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { type ControlDeliveryPreferenceStore, isOwnRecord } from './delivery-preference.ts'
import { isDeliveryPolicy } from './device-record.ts'

/** Who owns this computer right now; null while nobody does. */
export interface OwnerContext {
  readonly binding: DeviceBinding
  assertCurrent(): void
}

/** The page's own calls of the service, where they concern this computer's setting for incoming messages. */
export interface DeliveryPolicyHooks {
  /** Rejects when the change is based on something older than what this computer knows; it must not be sent then. */
  stage(url: URL, request: Pick<BridgedRequest, 'method' | 'body'>): Promise<void>
  observe(answer: unknown): Promise<void>
}

const suffix = '/control_delivery_policy'

export function createDeliveryPolicyHooks(
  preference: ControlDeliveryPreferenceStore,
  context: () => OwnerContext | null,
): DeliveryPolicyHooks {
  return {
    async stage(url, { method, body }) {
      if (method !== 'POST' || !url.pathname.endsWith(suffix)) return
      const owner = context()
      if (!owner) return
      const { organizationId, deviceId, pairingGeneration } = owner.binding
      if (url.pathname !== `/api/v1/organizations/${organizationId}/devices/${deviceId}${suffix}`) return
      const policy = parseJson(body ?? '')
      if (!isObject(policy) || !hasExactly(policy, ['restricted', 'version']) || !isDeliveryPolicy(policy)) {
        throw new Error('Invalid computer Control setting')
      }
      await preference.stage(
        { id: deviceId, pairing_generation: pairingGeneration, control_delivery_policy: policy },
        owner.assertCurrent,
      )
    },
    async observe(answer) {
      const owner = isObject(answer) ? context() : null
      if (!owner || !isObject(answer)) return
      const devices = Array.isArray(answer.devices) ? answer.devices : [answer.device]
      const own = devices.find((device) => isOwnRecord(device, owner.binding))
      if (own) await preference.observe(own, owner.assertCurrent)
    },
  }
}
