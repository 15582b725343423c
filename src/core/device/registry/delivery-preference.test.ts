import { expect, test } from 'vitest'
import { createDeviceProfile } from '#machine/device/profile.ts'
import { makeTemporaryFolder } from '../../testing/temporary-folder.ts'
import { createControlDeliveryPreferenceStore } from './delivery-preference.ts'
import type { DeviceApi } from './device-api.ts'
import type { DeviceRecord } from './device-record.ts'

const always = () => undefined
const deviceOf = (account: string, restricted: boolean, version: number) =>
  ({
    id: `device_registration_${account}`,
    native_device_id: 'a'.repeat(64),
    environment: 'demo',
    channel: 'dev',
    pairing_generation: 1,
    revoked_at: null,
    control_delivery_policy: { restricted, version },
  }) as DeviceRecord

test.each([
  ['opens no computer of another account', false, deviceOf('b', true, 4), []],
  ['closes none that was set there', true, deviceOf('b', false, 4), []],
  ['closes one that nobody has set yet', true, deviceOf('b', false, 1), [{ restricted: true, version: 1 }]],
  ['is sent again to its own', true, deviceOf('a', false, 3), [{ restricted: true, version: 3 }]],
])('a choice for incoming messages %s', async (_, restricted, device, expected) => {
  const place = { appData: await makeTemporaryFolder(), channel: 'dev', apiOrigin: 'https://quillmar.example' } as const
  const store = createControlDeliveryPreferenceStore(createDeviceProfile(place))
  await store.stage(deviceOf('a', restricted, 3), always)
  const sent: unknown[] = []
  const api: DeviceApi = {
    organizationId: 'org_tern',
    async request({ body }) {
      sent.push(body)
      return { status: 500, data: null }
    },
  }
  await store.reconcile(device, api, new AbortController().signal, always).catch(always)
  expect(sent).toEqual(expected)
})
