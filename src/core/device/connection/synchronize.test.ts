import { expect, test, vi } from 'vitest'
import type { DeviceConnectionManager } from './manager.ts'
import { createDeviceSynchronization } from './synchronize.ts'

test('a background process that never comes holds up nobody, and its failure is told', async () => {
  const connection: Partial<DeviceConnectionManager> = {
    resume: async () => 'device',
    cancelWindowOperations: async () => undefined,
    suspend: async () => undefined,
  }
  const background = Promise.withResolvers<void>()
  const synchronization = createDeviceSynchronization({
    connection: connection as DeviceConnectionManager,
    isAllowed: () => true,
    restoreConsent: () => undefined,
    closeConsent: async () => undefined,
    reconcileBackground: () => background.promise,
    changed: () => undefined,
  })
  await synchronization.open()
  await synchronization.close()
  expect(synchronization.warning).toBeNull()
  background.reject(new Error('It did not come'))
  await vi.waitFor(() => expect(synchronization.warning).toMatchObject({ connectionRetryable: false }))
})
