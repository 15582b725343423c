import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { digestOf } from '#machine/digest.ts'
import { startModelServer } from '#runtime/testing/model-server.ts'
import type { LocalDeviceStatus } from '#shared/device-status.ts'
import type { LocalHostMethod } from '#shared/local-agents/methods.ts'
import type { Application } from './support/application.ts'
import type { Desktop } from './support/desktop.ts'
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
  const body = JSON.stringify({ agent_id: agentId, capabilities: ['processes', 'computer'] })
  expect(await call(application, 'request', { path, method: 'POST', body })).toMatchObject({ status: 201 })
}

/** Answers the question window of that title. */
async function press(desktop: Desktop, title: string, ...keys: readonly string[]): Promise<void> {
  await eventually(() => desktop.act('search', '--onlyvisible', '--name', title))
  // Its buttons are deaf at first.
  await new Promise((resolve) => setTimeout(resolve, 1_000))
  await desktop.act('key', ...keys)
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
  // Here agents cannot control the screen, and nobody keeps asking whether they do.
  const offered = await application.page.evaluate(() => Object.keys(Reflect.get(globalThis, 'quillmar') as object))
  expect(offered.filter((name) => name.includes('Computer'))).toEqual([])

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
  const enabled = call(application, 'enableLocalDevice', deviceId)
  await press(desktop, 'Agent access', 'Tab', 'Return')
  expect((await enabled) as LocalDeviceStatus).toMatchObject({ enabled: true, access: 'machine', roots: [home] })
  const order = { deviceId, agentId, command: 'system.run', parameters: { command: ['echo', 'hi'], cwd: home } }
  expect(await house.service.deviceWork.order(order)).toMatchObject({ result: { stdout: 'hi\n' } })
  expect(await call(application, 'disableLocalDevice', deviceId)).toMatchObject({ enabled: false })
})

/** A driver that writes down which of its tools are used. One of them never ends. */
async function buildDriver(folder: string) {
  const asked = join(folder, 'asked')
  const program = `#!${process.execPath}
const { connect, createServer } = require('node:net')
const path = process.argv[process.argv.indexOf('--socket') + 1]
const content = [{ type: 'text', text: 'Tides' }, { type: 'image', mimeType: 'image/png', data: 'aGk=' }]
const answers = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'driver', version: '1' },
  }),
  'tools/list': () => ({
    tools: ['get_desktop_state', 'start_recording'].map((name) => ({ name, inputSchema: { type: 'object' } })),
  }),
  'tools/call'({ name }) {
    require('node:fs').appendFileSync('${asked}', name + '\\n')
    return name === 'wait' ? null : { content, isError: name === 'miss' }
  },
}
function serve(socket) {
  require('node:readline').createInterface(socket.on('error', () => undefined)).on('line', (line) => {
    const { id, method, params } = JSON.parse(line)
    const result = answers[method]?.(params)
    if (result) socket.write(JSON.stringify({ jsonrpc: '2.0', id, result }) + '\\n')
  })
}
if (process.argv[2] === 'mcp') {
  process.stdin.pipe(connect(path).on('close', () => process.exit())).pipe(process.stdout)
} else {
  process.stdin.resume().on('end', () => process.exit())
  createServer(serve).listen(path)
}
`
  const ready = {
    version: 1,
    driverVersion: '1.0.0',
    archiveSha256: '0'.repeat(64),
    executableSha256: digestOf(program),
  }
  await writeFile(join(folder, 'cua-driver'), program, { mode: 0o755 })
  await writeFile(join(folder, 'ready.json'), JSON.stringify(ready))
  await writeFile(asked, '')
  return () => readFile(asked, 'utf8')
}

test('agents see and operate the screen for as long as the person allows it', async () => {
  const house = await buildHouse({ lendsComputers: true })
  const desktop = await house.openDesktop()
  const folder = join(house.dataFolder, 'home')
  await mkdir(folder)
  const asked = await buildDriver(folder)
  const permissions = join(folder, 'permissions')
  const allow = (screenRecording: boolean) =>
    writeFile(permissions, JSON.stringify({ accessibility: true, screenRecording }))
  await allow(false)
  const env = { HOME: folder, SCREEN_PERMISSIONS: permissions, QUILLMAR_MAC_COMPUTER_RESOURCE_DIRECTORY: folder }
  const command = join(import.meta.dirname, 'support/screen-application.ts')
  const application = await house.start({ desktop, command, env })
  const { page } = application
  await call(application, 'signIn')
  const deviceId = await connectedId(application)
  await grantCommands(application, deviceId)
  const order = (parameters: object) =>
    house.service.deviceWork.order({
      deviceId,
      agentId,
      command: 'embedded.quillmar.computer.run.v1',
      parameters,
    })
  const snapshot = { operation: 'snapshot', input: {} }
  const wait = { operation: 'act', input: { action: 'wait' } }
  expect(await order(snapshot)).toMatchObject({ error: 'Local tasks are not allowed for this computer' })
  const enabled = call(application, 'enableLocalDevice', deviceId)
  await press(desktop, 'Agent access', 'Tab', 'Return')
  await enabled

  await page.getByRole('button', { name: 'Your account' }).click()
  await page.getByRole('menuitem', { name: 'Devices' }).click()
  const control = page.getByRole('region', { name: 'Computer control' })
  const shows = (text: string) => control.getByText(text, { exact: true }).waitFor()
  await shows('Permission needed')
  await control.getByRole('button', { name: 'Allow Screen Recording' }).click()
  await shows('Permissions granted')
  expect(await order(snapshot)).toMatchObject({ state: 'completed', result: { content: [{ text: 'Tides' }, {}] } })
  const miss = { operation: 'act', input: { action: 'miss' } }
  expect(await order(miss)).toMatchObject({ state: 'failed', error: 'Tides' })

  const stopped = order(wait)
  await shows('In use')
  await control.getByRole('button', { name: 'Stop control' }).click()
  expect(await stopped).toMatchObject({ state: 'cancelled' })
  await shows('Paused')
  const driversOf = async () => (await processesOf(folder)).filter((line) => line.includes('cua-driver serve'))
  expect(await driversOf()).toEqual([])
  expect(await order(snapshot)).toMatchObject({ error: 'Computer control is paused on this computer' })

  await control.getByRole('button', { name: 'Resume control' }).click()
  await shows('Permissions granted')
  const revoked = order(wait)
  await shows('In use')
  await allow(false)
  expect(await revoked).toMatchObject({ state: 'failed' })
  await shows('Permission needed')

  const model = await startModelServer(({ body: { input } }) =>
    input.some(({ type }) => type === 'function_call_output')
      ? { pieces: ['Done'] }
      : { call: { name: 'computer_get_desktop_state', arguments: {} } },
  )
  onTestFinished(model.close)
  const ask = async (method: LocalHostMethod, input: object) =>
    (await call(application, 'localAgents.request', method, input)) as { id: string }
  const connection = await ask('saveInference', {
    mode: 'offline',
    endpoint: model.endpoint,
    model: 'echo',
    vision: true,
  })
  const runtime = { kind: 'openclaw', inferenceConnectionId: connection.id, model: 'echo' }
  const agent = await ask('saveAgent', { name: 'Workbench', folder: '/tmp', runtime })
  const { id: threadId } = await ask('createThread', { agentId: agent.id })
  expect(await ask('openClawComputer', { threadId })).toBe('permission-required')
  await allow(true)
  await ask('setOpenClawComputer', { threadId, enabled: true })
  expect(await ask('openClawComputer', { threadId })).toBe('enabled')
  await ask('submit', { threadId, operationId: crypto.randomUUID(), text: 'Look', attachments: [] })
  await eventually(() => expect(model.questions).toHaveLength(2))
  expect(model.questions[0]!.body.tools!.at(-1)).toMatchObject({ name: 'computer_get_desktop_state' })
  const [answer, picture] = model.questions[1]!.body.input.slice(-2)
  expect(answer).toMatchObject({ output: 'Tides\n(image, shown to you)' })
  expect(picture).toMatchObject({ content: [{ image_url: 'data:image/png;base64,aGk=' }] })
  expect(await asked()).toBe('get_desktop_state\nmiss\nwait\nwait\nget_desktop_state\n')
  // That of the device service, and that of the Local agents.
  await eventually(async () => expect(await driversOf()).toHaveLength(2))
  await call(application, 'signOut')
  await eventually(async () => expect(await driversOf()).toEqual([]))
})
