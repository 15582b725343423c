import { setTimeout as pause } from 'node:timers/promises'
import type { CDPSession, Page } from 'playwright-core'
import type { StandInService } from '../../service/create-service.ts'
import { type Group, median, quantile } from './figures.ts'
import { installRowCounter } from './row-counter.ts'
import { onStage } from './stage.ts'
import { loadOlder, pageSize, rows } from './transcript-page.ts'

const agent = 'agent_juniper'
const messageCount = 5000
const ticks = 60
const tickMs = 50

type PageGlobal = { countRows(): number | null; stopCountingRows(): void }

let runs = 0

/** An answer that grows by one piece in each tick; `eachTick` runs when the page has had its time for it. */
async function streamAnswer(service: StandInService, eachTick: () => Promise<void>): Promise<void> {
  const run_id = `run_bench_${++runs}`
  const message_id = `msg_bench_${runs}`
  const publish = (kind: string, data: object) => service.publish(agent, 'main', kind, { run_id, ...data })
  publish('run', { status: 'running' })
  let text = ''
  for (let seq = 1; seq <= ticks; seq++) {
    const delta_text = `word ${seq} `
    text += delta_text
    publish('delta', { seq, delta_text, message_id })
    await pause(tickMs)
    // The first pieces also make the row.
    if (seq > 5) await eachTick()
  }
  publish('message', {
    message: { id: message_id, run_id, role: 'assistant', text, created_at: new Date().toISOString() },
  })
  publish('run', { status: 'completed' })
  // The page shows the text at a pace of its own.
  await pause(2500)
}

/** Script time of each tick in milliseconds of the page's processor time. */
async function timeTicks(service: StandInService, devTools: CDPSession): Promise<number[]> {
  const scriptTime = async () => {
    const { metrics } = await devTools.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1000
  }
  const times: number[] = []
  let before = await scriptTime()
  await streamAnswer(service, async () => {
    const now = await scriptTime()
    times.push(now - before)
    before = now
  })
  return times.slice(1)
}

/** The times on screen change with the minute, which renders rows too. */
async function keepOffMinute(neededMs: number): Promise<void> {
  const left = 60_000 - (Date.now() % 60_000)
  if (left < neededMs) await pause(left + 1000)
}

/** The most rows that one update renders while something happens. */
async function countRows(page: Page, happen: () => Promise<unknown>): Promise<number> {
  await keepOffMinute(12_000)
  await page.evaluate(() => void (globalThis as unknown as PageGlobal).countRows())
  await happen()
  const most = await page.evaluate(() => {
    const { countRows: count, stopCountingRows } = globalThis as unknown as PageGlobal
    const found = count()
    stopCountingRows()
    return found
  })
  return most ?? 0
}

async function countStreamedRows(page: Page, service: StandInService): Promise<number> {
  await keepOffMinute(12_000)
  let most = 0
  let isFirst = true
  await streamAnswer(service, async () => {
    const found = await page.evaluate(() => (globalThis as unknown as PageGlobal).countRows())
    if (!isFirst) most = Math.max(most, found ?? 0)
    isFirst = false
  })
  await page.evaluate(() => (globalThis as unknown as PageGlobal).stopCountingRows())
  return most
}

export const measureTranscript: Group = (report) =>
  onStage({ messages: messageCount, historyPageSize: pageSize }, async ({ service, application: { page } }) => {
    await page.addInitScript(installRowCounter)
    await page.reload()
    const composer = page.getByRole('textbox', { name: 'Message Juniper' })
    await rows(page).last().waitFor()
    await pause(2000)
    const devTools = await page.context().newCDPSession(page)
    await devTools.send('Performance.enable', { timeDomain: 'threadTicks' })

    await timeTicks(service, devTools)
    const short = await timeTicks(service, devTools)
    const moves: number[] = []
    for (let loaded = pageSize; loaded < messageCount; loaded += pageSize) moves.push(await loadOlder(page, service))
    report({ name: 'An older page moves the row being read by', measured: Math.max(...moves), limit: 2, unit: 'px' })
    await page.getByRole('button', { name: 'Scroll to end' }).click()
    await pause(1500)

    const long = await timeTicks(service, devTools)
    report({
      name: 'Script time of a streamed tick with 5,000 messages, 95 in 100 within',
      measured: quantile(long, 0.95),
      limit: 12,
      unit: 'ms',
    })
    report({ name: '… against one with 500', measured: median(long) / median(short), limit: 1.5, unit: 'times' })
    report({
      name: 'Rows rendered by a streamed tick',
      measured: await countStreamedRows(page, service),
      limit: 1,
      unit: '',
    })
    report({
      name: 'Rows rendered by a key in the composer',
      measured: await countRows(page, () => composer.pressSequentially('Hello there')),
      limit: 0,
      unit: '',
    })
    report({
      name: 'Rows rendered while nothing happens',
      measured: await countRows(page, () => pause(6000)),
      limit: 0,
      unit: '',
    })
  })
