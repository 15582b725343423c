import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { resolveLocalProfile } from '#machine/local-agents/profile.ts'
import { createConnectionStore } from '#runtime/local-host/inference/connections.ts'
import { createAgentStore } from '#runtime/local-host/storage/agents.ts'
import { openCatalog } from '#runtime/local-host/storage/catalog.ts'
import { createConversationStore } from '#runtime/local-host/storage/conversations.ts'
import { createTurnStore } from '#runtime/local-host/storage/turns.ts'
import { type ModelServer, startModelServer } from '#runtime/testing/model-server.ts'
import type { Application } from '../../tests/support/application.ts'
import type { Group } from './figures.ts'
import { useAtRest } from './rest.ts'
import { onStage } from './stage.ts'

const turnCount = 2_000
const agentName = 'Lighthouse'
const reply = 'The fare picker **loads** the season before it shows a price, and `checkout` waits for it. '
const pieces = reply.repeat(12).split(/(?<=\s)/)
const pieceMs = 30

const conversation = (page: Page) => page.getByRole('region', { name: 'Local conversation' })
/** In milliseconds, until its messages are in the page. */
const openLocal = (page: Page) =>
  page
    .getByRole('list', { name: 'Local Orlets' })
    .getByRole('button', { name: agentName })
    .evaluate(async (button) => {
      const start = performance.now()
      ;(button as HTMLElement).click()
      while (!document.querySelector('[aria-label="Local conversation"] [data-message-id]'))
        await new Promise(requestAnimationFrame)
      return performance.now() - start
    })

/** An agent with a long past, as its host would have kept it. */
async function writeConversation(dataFolder: string, endpoint: string): Promise<void> {
  const profile = await resolveLocalProfile(join(dataFolder, 'Quillmar Dev', 'local-agents'))
  const catalog = await openCatalog(profile.database, 0)
  const turns = createTurnStore(catalog)
  const connection = createConnectionStore(catalog).add({ mode: 'offline', endpoint, model: 'echo' })
  catalog.change(() => {
    const runtime = { kind: 'openclaw', model: 'echo', inferenceConnectionId: connection.id } as const
    const agent = { id: randomUUID(), name: agentName, folder: '/tmp', runtime, instructions: '' }
    createAgentStore(catalog).save(agent)
    const threadId = randomUUID()
    const { id: agentId, ...like } = agent
    createConversationStore(catalog).add({ ...like, id: threadId, agentId, draft: '', imported: [] })
    for (let number = 1; number <= turnCount; number++) {
      const turn = turns.add({ id: randomUUID(), threadId, text: `Question ${number}?`, attachments: [] })
      turns.addEvent(turn, { kind: 'tool', name: 'read', phase: 'started' })
      turns.addEvent(turn, { kind: 'tool', name: 'read', phase: 'completed' })
      turns.addEvent(turn, { kind: 'text', text: reply.repeat(1 + (number % 5)) })
      turns.setState(turn, { status: 'completed' })
    }
  })
  catalog.close()
}

interface TraceEvent {
  readonly name: string
  readonly pid: number
  readonly tid: number
  readonly args?: { readonly name?: string }
  /** Processor time in microseconds. */
  readonly tdur?: number
}

/** The longest task of a page in processor time, so that others at work on the machine do not count. */
async function longestTask({ browser, page }: Application, work: () => Promise<void>): Promise<number> {
  await browser.startTracing(page, { categories: ['toplevel'] })
  await work()
  const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as { traceEvents: readonly TraceEvent[] }
  const threadOf = ({ pid, tid }: TraceEvent) => `${pid} ${tid}`
  const pages = new Set(traceEvents.filter(({ args }) => args?.name === 'CrRendererMain').map(threadOf))
  const tasks = traceEvents.filter((event) => event.name.endsWith('RunTask') && pages.has(threadOf(event)))
  return tasks.reduce((longest, { tdur = 0 }) => Math.max(longest, tdur / 1000), 0)
}

async function scrollThroughAll(page: Page): Promise<void> {
  await conversation(page).hover()
  const goUp = () =>
    conversation(page).evaluate((region) => {
      region.scrollTop = 0
      return region.querySelector('[data-message-id]')?.textContent
    })
  while (!(await goUp())?.endsWith('Question 1?')) {
    await page.mouse.wheel(0, -100)
    await pause(50)
  }
  await page.getByRole('button', { name: 'Scroll to end' }).click()
  await pause(2_000)
}

/** To look for the answer's words in the page would itself take long. */
async function waitForReply(page: Page, model: ModelServer): Promise<void> {
  await page.keyboard.type('And the next one?')
  await page.keyboard.press('Enter')
  while (model.questions.length === 0) await pause(100)
  await pause(pieces.length * pieceMs + 2_000)
}

export const measureLocal: Group = async (report) => {
  const model = await startModelServer(() => ({ pieces, everyMs: pieceMs }))
  await onStage(
    {},
    async ({ application }) => {
      const { page, corePid } = application
      // The workspace loads what the person may open next.
      await pause(45_000)
      const inCloud = await useAtRest(corePid)
      report({
        name: `A Local conversation of ${turnCount.toLocaleString('en-US')} turns opens`,
        measured: await openLocal(page),
        limit: 1_000,
        unit: 'ms',
      })
      await pause(5_000)
      const used = await useAtRest(corePid)
      report({ name: '… used at rest above a cloud conversation', measured: used - inCloud, limit: 1, unit: '%' })

      await scrollThroughAll(page)
      await page.getByRole('textbox', { name: `Message ${agentName}` }).click()
      report({
        name: '… longest task while a reply streams below all turns',
        measured: await longestTask(application, () => waitForReply(page, model)),
        limit: 100,
        unit: 'ms',
      })
    },
    (_, dataFolder) => writeConversation(dataFolder, model.endpoint),
  )
  await model.close()
}
