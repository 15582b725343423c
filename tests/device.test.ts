import { mkdir, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { LocalDeviceStatus } from '#shared/device-status.ts'
import type { Application } from './support/application.ts'
import { buildHouse, call, eventually, type House } from './support/house.ts'
import { processesOf } from './support/processes-of.ts'

const agentId = 'agent_moss'

/** The application with a home of its own, so that nothing of the tester's is lent. */
async function startAt(house: House): Promise<Application> {
  const home = join(house.dataFolder, 'home')
  await mkdir(home, { recursive: true })
  return house.start({ env: { HOME: home } })
}

const servicesOf = async (folder: string) => (await processesOf(folder)).filter((line) => line.includes('--foreground'))

async function connectedId(application: Application): Promise<string> {
  let id: string | null = null
  await eventually(async () => {
    const status = await call(application, 'deviceBackgroundStatus')
    expect(status).toMatchObject({ deviceId: expect.stringContaining('device_registration_'), pending: false })
    id = (status as { deviceId: string }).deviceId
  })
  return id!
}

/** What the organization grants the agent; the person's own yes is another matter. */
async function grantCommands(application: Application, deviceId: string): Promise<void> {
  const path = `/api/v1/organizations/org_tern/devices/${deviceId}/grants`
  const body = JSON.stringify({ agent_id: agentId, capabilities: ['processes'] })
  expect(await call(application, 'request', { path, method: 'POST', body })).toMatchObject({ status: 201 })
}

test('a fresh sign-in connects this computer and opens nothing; signed out, nothing of it runs', async () => {
  const house = await buildHouse({ lendsComputers: true })
  let application = await startAt(house)
  await call(application, 'signIn')
  const deviceId = await connectedId(application)
  expect(await call(application, 'localDeviceStatus', deviceId)).toMatchObject({ enabled: false, roots: [] })
  await grantCommands(application, deviceId)
  const order = { deviceId, agentId, command: 'system.which', parameters: { command: 'sh' } }
  expect(await house.service.deviceWork.order(order)).toMatchObject({
    state: 'failed',
    error: 'Local tasks are not allowed for this computer',
  })

  const [before] = await servicesOf(house.dataFolder)
  await application.kill()
  application = await startAt(house)
  expect(await connectedId(application)).toBe(deviceId)
  expect(await servicesOf(house.dataFolder)).toEqual([before])

  process.kill(Number.parseInt(before!, 10), 'SIGKILL')
  await eventually(async () => {
    const [next] = await servicesOf(house.dataFolder)
    expect(next).toBeTruthy()
    expect(next).not.toBe(before)
  })
  await call(application, 'signOut')
  expect(await servicesOf(house.dataFolder)).toEqual([])
  // The next service would go on for the old account.
  const files = await readdir(house.dataFolder, { recursive: true })
  expect(files.filter((file) => file.endsWith('connection-target.json'))).toEqual([])

  await call(application, 'signIn')
  expect(await connectedId(application)).toBe(deviceId)
  await application.quit()
  expect(await processesOf(house.dataFolder)).toEqual([])
})

test('the person says yes to a command, and its result reaches the agent', async () => {
  const house = await buildHouse({ lendsComputers: true })
  const desktop = await house.openDesktop()
  const home = join(house.dataFolder, 'home')
  await mkdir(home)
  const application = await house.start({ desktop, env: { HOME: home } })
  await call(application, 'signIn')
  const deviceId = await connectedId(application)
  await grantCommands(application, deviceId)
  const press = async (title: string, ...keys: readonly string[]) => {
    await eventually(() => desktop.act('search', '--onlyvisible', '--name', title))
    // Its buttons are deaf at first.
    await new Promise((resolve) => setTimeout(resolve, 1_000))
    await desktop.act('key', ...keys)
  }
  const enabled = call(application, 'enableLocalDevice', deviceId)
  await press('Agent access', 'Tab', 'Return')
  expect((await enabled) as LocalDeviceStatus).toMatchObject({ enabled: true, access: 'machine', roots: [home] })
  const order = { deviceId, agentId, command: 'system.run', parameters: { command: ['echo', 'hi'], cwd: home } }
  expect(await house.service.deviceWork.order(order)).toMatchObject({ result: { stdout: 'hi\n' } })
  expect(await call(application, 'disableLocalDevice', deviceId)).toMatchObject({ enabled: false })
})
