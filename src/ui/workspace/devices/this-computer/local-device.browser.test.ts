import { expect, onTestFinished, test, vi } from 'vitest'
import type { DesktopBridge } from '#bridge/operations.ts'
import type { LocalDeviceStatus } from '#shared/device-status.ts'
import { createLocalDevice } from './local-device.ts'

const statusOf = (enabled: boolean): LocalDeviceStatus => ({ enabled, access: 'projects', roots: [] })

/** The device service of a computer, whose every answer can be held back or lost. */
function createService() {
  const service = { enabled: false, isGone: false, isWaiting: null as Promise<unknown> | null, changes: 0 }
  const read = async () => {
    if (service.isGone) throw new Error('Gone')
    return statusOf(service.enabled)
  }
  const bridge: Partial<DesktopBridge> = {
    localDeviceStatus: read,
    async enableLocalDevice() {
      service.changes++
      await service.isWaiting
      service.enabled = true
      return read()
    },
    async disableLocalDevice() {
      service.enabled = false
      throw new Error('The answer was lost')
    },
    setDeviceComputerControl: read,
  }
  return { service, bridge }
}

test('the switch shows what the device service has, whatever failed on the way', async () => {
  const { service, bridge } = createService()
  const device = createLocalDevice(bridge, 'device')
  onTestFinished(device.follow())
  const shown = () => device.getSnapshot()
  await vi.waitFor(() => expect(shown().status).toEqual(statusOf(false)))

  // The person is asked meanwhile: a second press starts nothing, and agents can still be kept from the mouse.
  const answer = Promise.withResolvers<void>()
  service.isWaiting = answer.promise
  const change = device.allowTasks(true)
  expect(await device.allowTasks(true)).toBe(false)
  expect(await device.allowControl(false)).toBe(true)
  expect(shown()).toMatchObject({ status: statusOf(false), isChangingTasks: true })
  answer.resolve()
  expect(await change).toBe(true)
  expect(service.changes).toBe(1)
  expect(shown()).toMatchObject({ status: statusOf(true), isChangingTasks: false })

  expect(await device.allowTasks(false)).toBe(false)
  expect(shown()).toMatchObject({ status: statusOf(false), hasChangeFailed: true })

  service.isGone = true
  await vi.waitFor(() => expect(shown()).toMatchObject({ status: statusOf(false), isLost: true }), 5000)
  service.isGone = false
  await vi.waitFor(() => expect(shown().isLost).toBe(false), 5000)
})

test('a read that began before a change was done does not take the change back', async () => {
  const { service, bridge } = createService()
  const late = Promise.withResolvers<LocalDeviceStatus>()
  const device = createLocalDevice({ ...bridge, localDeviceStatus: () => late.promise }, 'device')
  onTestFinished(device.follow())
  service.enabled = false
  await device.allowTasks(true)
  late.resolve(statusOf(false))
  await new Promise((done) => setTimeout(done))
  expect(device.getSnapshot().status).toEqual(statusOf(true))
})
