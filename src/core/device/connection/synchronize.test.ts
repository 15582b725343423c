import { expect, test, vi } from 'vitest'
import type { DeviceConnectionManager } from './manager.ts'
import { createDeviceSynchronization } from './synchronize.ts'

function createWithBackground(reconcileBackground: () => Promise<void>, isAllowed = () => true) {
  const connection: Partial<DeviceConnectionManager> = {
    resume: async () => 'device',
    cancelWindowOperations: async () => undefined,
    suspend: async () => undefined,
  }
  return createDeviceSynchronization({
    connection: connection as DeviceConnectionManager,
    isAllowed,
    restoreConsent: () => undefined,
    closeConsent: async () => undefined,
    reconcileBackground,
    changed: () => undefined,
  })
}

test('a background process that never comes holds up nobody, and its failure is told', async () => {
  const background = Promise.withResolvers<void>()
  const synchronization = createWithBackground(() => background.promise)
  await synchronization.open()
  await synchronization.close()
  expect(synchronization.warning).toBeNull()
  background.reject(new Error('It did not come'))
  await vi.waitFor(() => expect(synchronization.warning).toMatchObject({ connectionRetryable: false }))
})

test('what could not be connected while the person was asked whether to quit is due when they stay', async () => {
  let isAsked = true
  const synchronization = createWithBackground(
    async () => undefined,
    () => !isAsked,
  )
  await synchronization.open()
  expect(synchronization.isDue).toBe(true)
  isAsked = false
  await synchronization.open()
  expect(synchronization.isDue).toBe(false)
})
