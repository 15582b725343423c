import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { DesktopBridge } from '#bridge/operations.ts'
import { buildHouse, call, eventually } from './support/house.ts'

const agentId = 'agent_juniper'
const silenceMs = 330_000

test('a stream that was silent for over five minutes goes on', async () => {
  const house = await buildHouse()
  const application = await house.start()
  await call(application, 'signIn')
  const { page } = application
  await page.getByRole('textbox', { name: 'Message Juniper' }).waitFor()
  await page.evaluate(() => {
    const scope = globalThis as unknown as { quillmar: DesktopBridge; heard: string[] }
    scope.heard = []
    scope.quillmar.onStream(({ id, type }) => id === 'quiet' && scope.heard.push(type))
  })
  await call(application, 'startStream', { id: 'quiet', agentId, conversationId: 'main' })
  await eventually(async () => expect(await page.evaluate('heard')).toEqual(['snapshot']))
  house.service.faults.set({ streams: 'silent' })
  await pause(silenceMs)
  house.service.faults.clear()
  const message = { id: 'msg_again', role: 'assistant', text: 'Good morning', created_at: new Date().toISOString() }
  house.service.publish(agentId, 'main', 'message', { message })
  // Heartbeats may follow at once.
  await eventually(async () => expect(await page.evaluate('heard.slice(0, 2)')).toEqual(['snapshot', 'message']))
  await page.getByText('Good morning').waitFor()
})
