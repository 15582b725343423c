import { beforeAll, expect, test } from 'vitest'
import type { DesktopBridge } from '#bridge/operations.ts'
import type { Application } from './support/application.ts'
import { buildSharedHouse, call, eventually, type House } from './support/house.ts'

const agentId = 'agent_juniper'
let house: House
let application: Application

beforeAll(async () => {
  house = await buildSharedHouse()
  application = await house.start()
  await call(application, 'signIn')
  await application.page.getByRole('textbox', { name: 'Message Juniper' }).waitFor()
  return house.close
})

const openStreams = () => house.service.log.find('/orlet/events').filter(({ closed }) => !closed)

function say(text: string): void {
  const message = { id: `msg_${text.length}`, role: 'assistant', text, created_at: new Date().toISOString() }
  house.service.publish(agentId, 'main', 'message', { message })
}

test('a character that is cut between two chunks arrives whole', async () => {
  await eventually(() => expect(openStreams()).toHaveLength(1))
  house.service.faults.set({ streams: 'split' })
  const text = 'Größe der Fähre: 28 m ⛴️ – schön'
  say(text)
  await application.page.getByText(text, { exact: true }).waitFor()
  house.service.faults.clear()
})

test('after a sign-out no event of the old stream arrives', async () => {
  const { page } = application
  await page.evaluate(() => {
    const scope = globalThis as unknown as { quillmar: DesktopBridge; seen: string[] }
    scope.seen = []
    scope.quillmar.onSession(({ state }) => scope.seen.push(state))
    scope.quillmar.onStream(({ id }) => scope.seen.push(id))
  })
  house.service.faults.set({ streams: 'split' })
  // Long enough that the sign-out falls into the middle of an event.
  const talk = setInterval(() => say('ß'.repeat(5000)), 30)
  await eventually(async () => expect(await page.evaluate('seen.length')).toBeGreaterThan(5))
  await call(application, 'signOut')
  await call(application, 'signIn')
  await page.getByRole('textbox', { name: 'Message Juniper' }).waitFor()
  await eventually(async () => expect(await page.evaluate(`seen.at(-1)`)).toMatch(/-/))
  clearInterval(talk)
  house.service.faults.clear()
  const seen = await page.evaluate<string[]>('seen')
  const end = seen.indexOf('signed_out')
  const before = new Set(seen.slice(0, end))
  expect(seen.slice(end + 1).filter((id) => before.has(id))).toEqual([])
  expect(seen).toContain('signed_in')
})

test('a fifth stream ends the oldest, whose conversation still moves on', { timeout: 60_000 }, async () => {
  await eventually(() => expect(openStreams()).toHaveLength(1))
  const [own] = openStreams()
  for (const id of ['a', 'b', 'c', 'd']) {
    call(application, 'startStream', { id, agentId, conversationId: 'main' }).catch(() => undefined)
  }
  await eventually(() => expect(own).toMatchObject({ closed: true }))
  await eventually(() => expect(openStreams()).toHaveLength(4))
  const { messages } = house.service.state.organizations[0]!.agents[0]!.conversations.get('main')!
  messages.push({ id: 'msg_late', role: 'assistant', text: 'Still here', created_at: new Date().toISOString() })
  await application.page.getByText('Still here').waitFor({ timeout: 45_000 })
})
