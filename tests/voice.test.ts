import { chmod, mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { startVoiceProvider } from '../service/voice/provider.ts'
import { buildHouse, call, eventually } from './support/house.ts'

const question = 'What did the slow fares cost us?'
let chromiumWithMicrophone: string

/** Chromium's own microphone beeps once a second. */
beforeAll(async () => {
  chromiumWithMicrophone = join(await mkdtemp(join(tmpdir(), 'quillmar-voice-')), 'chromium')
  const chromium = process.env.QUILLMAR_CHROMIUM ?? '/usr/bin/chromium'
  await writeFile(chromiumWithMicrophone, `#!/bin/sh\nexec "${chromium}" --use-fake-device-for-media-stream "$@"\n`)
  await chmod(chromiumWithMicrophone, 0o755)
})

async function openConversation() {
  const house = await buildHouse()
  const provider = await startVoiceProvider({ question, wordMs: 60 })
  onTestFinished(provider.close)
  const application = await house.start({
    env: { QUILLMAR_CHROMIUM: chromiumWithMicrophone, QUILLMAR_VOICE_ORIGIN: provider.origin },
  })
  const { page } = application
  // Tells whether anybody is still heard.
  await page.evaluate(`
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    globalThis.microphones = []
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await open(wanted)
      microphones.push(...stream.getTracks())
      return stream
    }
  `)
  await call(application, 'signIn')
  await page.getByRole('textbox', { name: 'Message Juniper' }).waitFor()
  return { house, provider, page }
}

const openMicrophones = (page: Page) =>
  page.evaluate<string[]>('microphones.filter((track) => track.readyState === "live").map((track) => track.label)')

/** How many voices the page still listens to, once it has thrown away what nobody holds. */
async function countProcessors(page: Page): Promise<number> {
  const devTools = await page.context().newCDPSession(page)
  const { result } = await devTools.send('Runtime.evaluate', { expression: 'AudioWorkletNode.prototype' })
  const { objects } = await devTools.send('Runtime.queryObjects', { prototypeObjectId: result.objectId! })
  const { result: count } = await devTools.send('Runtime.callFunctionOn', {
    ...{ objectId: objects.objectId!, functionDeclaration: 'function () { return this.length }', returnByValue: true },
  })
  await devTools.detach()
  return count.value as number
}

test('what is said while the button is held arrives as a message', async () => {
  const { provider, page } = await openConversation()
  const button = page.getByRole('button', { name: /Hold to talk/ })
  await button.hover()
  await page.mouse.down()
  await page.getByRole('button', { name: 'Release to send' }).waitFor()
  await page.waitForTimeout(1200)
  await page.mouse.up()
  // Whoever has more to say goes on at once.
  await page.getByRole('button', { name: 'Sent to agent' }).waitFor()
  await page.getByText(question).first().waitFor()

  expect(provider.heard).toHaveLength(1)
  expect(provider.heard[0]!.samples).toBeGreaterThan(20_000)
  expect(await openMicrophones(page)).toEqual([])

  await page.mouse.down()
  await page.getByRole('button', { name: 'Release to send' }).waitFor()
  await page.keyboard.press('Escape')
  await button.waitFor()
  await page.mouse.up()
  expect(await openMicrophones(page)).toEqual([])

  // As a screen reader presses it, which cannot hold it.
  const click = () =>
    page.getByRole('button', { name: /to talk|to send/ }).evaluate((element) => (element as HTMLElement).click())
  await click()
  await page.getByRole('button', { name: 'Press again to send' }).waitFor()
  await page.waitForTimeout(1200)
  await click()
  await page.getByText(question).nth(1).waitFor()
  await eventually(async () => expect(await countProcessors(page)).toBe(0))
})

test('a call asks the agent once, says the answer, and ends with the microphone off', async () => {
  const { house, provider, page } = await openConversation()
  await page.getByRole('button', { name: 'Call Juniper' }).click()
  await page.getByText(`You: ${question}`).waitFor({ timeout: 40_000 })
  await eventually(async () => {
    const received = await provider.calls[0]!.evaluate<{ type: string }[]>('received')
    expect(received.map(({ type }) => type)).toEqual(['response.create', 'conversation.item.create', 'response.create'])
  })
  expect(house.service.log.find('POST /inputs')).toHaveLength(1)
  await page.keyboard.press('Escape')
  await page.getByText('Call ended').waitFor()
  expect(await openMicrophones(page)).toEqual([])
})
