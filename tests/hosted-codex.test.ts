import { randomUUID } from 'node:crypto'
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { SessionSnapshot } from '#bridge/records.ts'
import { joinCodexAt } from '#runtime/local-host/codex/connection.ts'
import { localReplyText } from '#shared/local-agents/reply-text.ts'
import type { LocalConversationRecord, LocalHistory, NativeCodexHistory } from '#shared/local-agents/records.ts'
import { buildHouse, call, eventually } from './support/house.ts'
import { processesOf } from './support/processes-of.ts'
import { type CodexPerson, createCodexPerson, prepareCodex } from './support/real-codex.ts'

let obstacle: string | null = null
beforeAll(async () => {
  obstacle = await prepareCodex()
  if (obstacle) console.warn(`Skipped: ${obstacle}`)
}, 300_000)
beforeEach(({ skip }) => {
  if (obstacle) skip(obstacle)
})

const callsOf =
  ({ client }: CodexPerson, orletId: string) =>
  <Answer>(method: string, input?: object, relay?: object) =>
    client.request('hostedCodex', { orletId, call: { method, input }, relay }) as Promise<Answer>

/** A Codex server as the device service has one for conversations that an agent took over. */
async function startRelayServer({ home, project, programs }: CodexPerson) {
  const socket = join(home, 'relay.sock')
  spawn(join(programs, 'codex'), ['app-server', '--listen', `unix://${socket}`], {
    ...{ cwd: project, stdio: 'ignore', env: { HOME: home, PATH: process.env.PATH }, detached: true },
  })
  await vi.waitFor(async () => (await joinCodexAt(socket)).close(), 20_000)
  return { socket, agent: await joinCodexAt(socket) }
}

test('a conversation that an agent takes over has one history, whoever writes', async () => {
  const person = await createCodexPerson()
  const call = callsOf(person, 'agent_moss')
  const { id: threadId } = await call<LocalConversationRecord>('create', { folder: person.project, draft: '' })
  const submit = (text: string, relay?: object) =>
    call('submit', { threadId, operationId: randomUUID(), text, attachments: [] }, relay)
  const rested = async (turns: number) => {
    await eventually(async () => {
      const { operations } = await call<LocalHistory>('history', { threadId })
      expect(operations.map(({ status }) => status)).toEqual(Array(turns).fill('completed'))
    })
    return call<LocalHistory>('history', { threadId })
  }
  const stranger = callsOf(person, 'agent_other')
  expect(await stranger('threads')).toEqual([])
  await expect(stranger('history', { threadId })).rejects.toThrow('no longer on this computer')

  await expect(call('prepareRelay', { threadId })).rejects.toThrow('Send a message first')
  await submit('slowly: one two three')
  await expect(call('prepareRelay', { threadId })).rejects.toThrow('Wait for the current Codex turn')
  await rested(1)
  const { nativeId } = await call<LocalConversationRecord>('thread', { threadId })
  expect(await call('nativeHistory', { threadId })).toBe(null)

  await call('prepareRelay', { threadId })
  await expect(submit('Too early')).rejects.toThrow('being connected through Relay')
  const { socket, agent } = await startRelayServer(person)
  await agent.call('thread/resume', { threadId: nativeId, excludeTurns: true })
  const relay = { binding: {}, saved: { socket } }
  const link = { threadId, nativeId, sourceId: 'local.1' }
  await expect(call('link', { ...link, nativeId: 'another' }, relay)).rejects.toThrow('has changed')
  expect(await call('link', link, relay)).toMatchObject({ relaySourceId: 'local.1' })

  const input = [
    {
      type: 'text',
      text: 'slowly: from the agent one two three four five six seven eight nine ten word by word',
      text_elements: [],
    },
  ]
  const native = () => call<NativeCodexHistory>('nativeHistory', { threadId })
  // Who comes later reads only what is said from then on, until the reply has ended.
  expect(await native()).toMatchObject({ active: false })
  await agent.call('turn/start', { threadId: nativeId, input })
  await eventually(async () => {
    const { active, turns } = await native()
    expect([active, turns.at(-1)?.items.at(-1)?.text]).toEqual([
      true,
      expect.stringMatching(/^from the agent(?!.*by word)/),
    ])
  })
  await eventually(async () => expect((await native()).active).toBe(false))
  await submit('run: echo hello', relay)
  const { operations, events } = await rested(2)
  const { turns } = await native()
  expect(turns.map(({ items }) => items.map(({ kind, text, label }) => `${kind}: ${text ?? label}`))).toEqual([
    ['user: slowly: one two three', 'assistant: one two three'],
    [
      'user: slowly: from the agent one two three four five six seven eight nine ten word by word',
      'assistant: from the agent one two three four five six seven eight nine ten word by word',
    ],
    [
      'user: run: echo hello',
      'assistant: Let me see.',
      'tool: exec',
      expect.stringMatching(/^assistant: The tool said/),
    ],
  ])
  expect([turns[0]!.id, turns[2]!.id]).toEqual(operations.map(({ nativeTurnId }) => nativeTurnId))
  expect(localReplyText(events)).toContain('hello')
  await agent.close()
})

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })

test('an agent takes over a conversation, writes in it, and a sign-out ends everything', async () => {
  const person = await createCodexPerson()
  const house = await buildHouse({ lendsComputers: true })
  const desktop = await house.openDesktop()
  const application = await house.start({ desktop, env: { HOME: person.home, SHELL: '/bin/bash' } })
  const { page } = application
  await call(application, 'signIn')
  let deviceId = ''
  await eventually(async () => {
    const status = (await call(application, 'deviceBackgroundStatus')) as { deviceId: string; pending: boolean }
    expect(status).toMatchObject({ deviceId: expect.any(String), pending: false })
    deviceId = status.deviceId
  })
  page.setDefaultTimeout(20_000)
  const said = () => page.getByRole('region', { name: 'Local conversation' }).getByRole('paragraph').allTextContents()

  await button(page, 'New thread from this one').click()
  await button(page, 'Codex on this computer').click()
  await page.getByLabel('Project folder', { exact: true }).fill(person.project)
  await button(page, 'Create conversation').click()
  await page.getByRole('textbox', { name: 'Message Codex' }).click()
  await page.keyboard.type('Hello')
  await page.keyboard.press('Enter')
  await eventually(async () => expect(await said()).toEqual(['Hello', 'Hello']))

  // Nobody has allowed it yet.
  await button(page, 'Connect to Orlet').click()
  await button(page, 'Connect').click()
  await button(page, 'Dismiss receipt').waitFor()
  const agentId = 'agent_juniper'
  const other = 'agent_ledger'
  for (const agent of [agentId, other]) {
    const body = JSON.stringify({ agent_id: agent, capabilities: ['processes'] })
    const path = `/api/v1/organizations/org_tern/devices/${deviceId}/grants`
    expect(await call(application, 'request', { path, method: 'POST', body })).toMatchObject({ status: 201 })
  }
  const enabled = call(application, 'enableLocalDevice', deviceId)
  await eventually(() => desktop.act('search', '--onlyvisible', '--name', 'Agent access'))
  await new Promise((resolve) => setTimeout(resolve, 1_000))
  await desktop.act('key', 'Tab', 'Return')
  expect(await enabled).toMatchObject({ enabled: true })

  await button(page, 'Dismiss receipt').click()
  await button(page, 'Connect').click()
  await page.getByText('Linked to Juniper through Relay').waitFor()

  const session = (await call(application, 'status')) as SessionSnapshot
  const scope = { organizationId: 'org_tern', generation: session.navigationGeneration }
  const threads = await call(application, 'hostedCodex.request', scope, agentId, { method: 'threads' })
  const [{ nativeId }] = threads as [LocalConversationRecord]
  const text = `slowly: ${Array.from({ length: 90 }, (_, place) => place).join(' ')}`
  const order = (command: string, given = {}, agent = agentId) => {
    const parameters = { thread_id: nativeId, ...given }
    return house.service.deviceWork.order({ deviceId, agentId: agent, command, parameters })
  }
  expect(await order('turns.start', { text })).toMatchObject({ state: 'completed' })
  await page.getByText('Codex is working on another turn.').waitFor()
  await page.keyboard.type('Me too')
  expect(await button(page, /^Send/).isDisabled()).toBe(true)
  await eventually(async () => expect((await said()).at(-1)).toMatch(/^0 1 2/))
  const { result } = await order('threads.read')
  const turn = { turn_id: result?.active_turn }
  expect(result?.messages).toContainEqual({ ...turn, id: expect.any(String), role: 'user', text })
  expect(await order('turns.interrupt', turn)).toMatchObject({ state: 'completed' })
  await eventually(async () => expect(await button(page, /^Send/).isDisabled()).toBe(false))
  await page.keyboard.press('Enter')
  await eventually(async () => expect((await said()).slice(-2)).toEqual(['Me too', 'Me too']))
  // Codex keeps no reply that was stopped.
  expect(await said()).toHaveLength(5)

  const command = `sleep 62.${process.pid}`
  const isWorking = async () => (await processesOf(command)).some((line) => /^\s*\d+ sleep/.test(line))
  const beginAsOther = async () => {
    expect(await order('threads.adopt', {}, other)).toMatchObject({ state: 'completed' })
    expect(await order('turns.start', { text: `run: ${command}` }, other)).toMatchObject({ state: 'completed' })
    await eventually(async () => expect(await isWorking()).toBe(true))
  }
  await beginAsOther()
  expect(await order('threads.end', {}, other)).toMatchObject({ state: 'completed' })
  await eventually(async () => expect(await isWorking()).toBe(false))
  expect(await order('threads.read', {}, other)).toMatchObject({ state: 'failed' })
  await beginAsOther()
  const grants = house.service.state.organizations.flatMap(({ deviceGrants }) => deviceGrants)
  grants.find((grant) => grant.deviceId === deviceId && grant.agent_id === other)!.revoked_at = new Date().toISOString()
  await eventually(async () => expect(await isWorking()).toBe(false))
  await page.getByText('Codex is working on another turn.').waitFor({ state: 'hidden' })

  // In the middle of a turn, and with a host that hangs.
  await page.keyboard.type(`run: ${command}`)
  await page.keyboard.press('Enter')
  await eventually(async () => expect(await isWorking()).toBe(true))
  const hosts = async () => (await processesOf(house.dataFolder)).filter((line) => line.includes('hosted-codex'))
  const [host] = await hosts()
  process.kill(Number.parseInt(host!, 10), 'SIGSTOP')
  await call(application, 'signOut')
  expect(await hosts()).toEqual([])
  await eventually(async () => expect(await processesOf('codex-server.sock')).toEqual([]))
  await eventually(async () => expect(await isWorking()).toBe(false))
})
