import { execFileSync } from 'node:child_process'
import { chmod, mkdir, writeFile } from 'node:fs/promises'
import { get } from 'node:https'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import type { LocalHostMethod } from '#shared/local-agents/methods.ts'
import { startProtectedMcpServer } from '#runtime/testing/mcp-server.ts'
import { startModelServer } from '#runtime/testing/model-server.ts'
import { buildHouse, call, eventually, type House } from './support/house.ts'

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })

/** The certificate of a server on this computer, which everything started with `env` trusts. */
async function certify(folder: string) {
  const kind = 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2 -subj /CN=localhost'
  const command = [...kind.split(' '), '-addext', 'subjectAltName=DNS:localhost', '-keyout', '-']
  const pem = execFileSync('openssl', command, { stdio: ['ignore', 'pipe', 'ignore'] }).toString()
  const file = join(folder, 'authority.pem')
  await writeFile(file, pem.slice(pem.indexOf('-----BEGIN CERTIFICATE')))
  return { pem, env: { NODE_EXTRA_CA_CERTS: file } }
}

/** A file dialog in which somebody always chooses this file. */
async function chooseAlways(folder: string, file: string) {
  const programs = join(folder, 'programs')
  await mkdir(programs)
  await writeFile(join(programs, 'zenity'), `#!/bin/sh\necho '${file}'\n`)
  await chmod(join(programs, 'zenity'), 0o755)
  return { PATH: `${programs}:${process.env.PATH}` }
}

/** What the person does in their browser. */
async function signInAt(house: House, pem: string): Promise<void> {
  const address = await eventually(async () => {
    const opened = (await house.openedAddresses()).find((one) => one.includes('code_challenge'))
    expect(opened).toBeTruthy()
    return opened!
  })
  const back = await new Promise<string>((resolve, reject) => {
    get(address, { ca: pem }, ({ headers }) => resolve(headers.location!)).on('error', reject)
  })
  expect(await (await fetch(back)).text()).toContain('You are signed in')
}

test('a person gives an agent tools and a routine, and both are there after a restart', async () => {
  const house = await buildHouse()
  const { pem, env } = await certify(house.dataFolder)
  const server = await startProtectedMcpServer({ key: pem, cert: pem })
  onTestFinished(() => server.close())
  const model = await startModelServer()
  onTestFinished(() => model.close())
  const file = join(house.dataFolder, 'mcp.json')
  await writeFile(file, JSON.stringify({ mcpServers: { tides: { url: server.url } } }))
  const environment = { ...env, ...(await chooseAlways(house.dataFolder, file)) }
  let application = await house.start({ env: environment })
  let { page } = application
  await call(application, 'signIn')
  const ask = async (method: LocalHostMethod, input: object) =>
    (await call(application, 'localAgents.request', method, input)) as { id: string }
  const connection = await ask('saveInference', { mode: 'offline', endpoint: model.endpoint, model: 'echo' })
  const runtime = { kind: 'openclaw', inferenceConnectionId: connection.id, model: 'echo' }
  const agent = await ask('saveAgent', { name: 'Workbench', folder: '/tmp', runtime })
  await ask('createThread', { agentId: agent.id })
  await page.reload()

  const openPanel = async () => {
    await page.getByRole('list', { name: 'Local Orlets' }).getByRole('button').click()
    await button(page, 'Integrations').click()
  }
  await openPanel()
  await button(page, 'Choose MCP file').click()
  await button(page, 'Connect tides').click()
  await page.getByText('Complete sign-in in your browser').waitFor()
  await signInAt(house, pem)
  await page.getByText('next_high_water').waitFor()
  await page.getByText('Connected', { exact: true }).waitFor()

  await page.getByRole('tab', { name: 'Activity' }).click()
  await button(page, 'Automations').click()
  await page.getByLabel('Prompt').fill('Look at the tides')
  await button(page, 'Threads').click()
  await button(page, 'Automations').click()
  await page.getByLabel('Repeat every (minutes)').fill('5')
  await button(page, 'Add routine').click()
  await page.getByText('Every 5 min · 0 missed').waitFor()

  await application.quit()
  application = await house.start({ env: environment })
  ;({ page } = application)
  await openPanel()
  await page.getByText('Connected', { exact: true }).waitFor()
  await page.getByRole('tab', { name: 'Activity' }).click()
  await button(page, 'Automations').click()
  await page.getByText('Look at the tides').waitFor()
})
