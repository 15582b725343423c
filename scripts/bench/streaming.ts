import { setTimeout as pause } from 'node:timers/promises'
import type { CDPSession, Page } from 'playwright-core'
import type { StandInService } from '../../service/create-service.ts'
import { type Group, quantile } from './figures.ts'
import { onStage } from './stage.ts'
import { loadOlder, pageSize, rows, transcript } from './transcript-page.ts'

const agent = 'agent_juniper'
const pieces = 400
const pieceMs = 24
const frameMs = 1000 / 60

const sentence = 'The fare picker **loads** the season before it shows a price, and `checkout` waits for it. '

/** Runs in the page: the time between the frames that it draws, until it is asked. */
const followFrames = (page: Page) =>
  page.evaluate(() => {
    const scope = globalThis as unknown as { frames: number[]; takeFrames(): number[] }
    scope.frames = []
    let isOver = false
    let last = performance.now()
    const next = (now: number) => {
      scope.frames.push(now - last)
      last = now
      if (!isOver) requestAnimationFrame(next)
    }
    requestAnimationFrame(next)
    scope.takeFrames = () => {
      isOver = true
      return scope.frames
    }
  })

const takeFrames = (page: Page) =>
  page.evaluate(() => (globalThis as unknown as { takeFrames(): number[] }).takeFrames())

let runs = 0

interface Reply {
  /** Processor time of the page's main thread for each piece in milliseconds. */
  readonly work: readonly number[]
  readonly droppedFrames: number
}

async function measureReply(page: Page, service: StandInService, devTools: CDPSession): Promise<Reply> {
  const run_id = `run_stream_${++runs}`
  const message_id = `msg_stream_${runs}`
  const publish = (kind: string, data: object) => service.publish(agent, 'main', kind, { run_id, ...data })
  const taskTime = async () => {
    const { metrics } = await devTools.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000
  }
  publish('run', { status: 'running' })
  let text = ''
  const work: number[] = []
  await followFrames(page)
  let before = await taskTime()
  const start = performance.now()
  for (let seq = 1; seq <= pieces; seq++) {
    const words = sentence.split(' ')
    const delta_text = `${words[seq % words.length]} ${seq % 90 === 0 ? '\n\n' : ''}`
    text += delta_text
    publish('delta', { seq, delta_text, message_id })
    await pause(Math.max(0, start + seq * pieceMs - performance.now()))
    const now = await taskTime()
    work.push(now - before)
    before = now
  }
  const frames = await takeFrames(page)
  publish('message', {
    message: { id: message_id, run_id, role: 'assistant', text, created_at: new Date().toISOString() },
  })
  publish('run', { status: 'completed' })
  // The page shows the text at a pace of its own.
  await pause(2500)
  return {
    // The first pieces also make the row.
    work: work.slice(5),
    droppedFrames: frames.reduce((sum, time) => sum + Math.max(0, Math.round(time / frameMs) - 1), 0),
  }
}

const scrolledFrames = 300

/** Goes up through what is loaded, 40 % of the view in each frame. */
const scrollUp = (page: Page) =>
  transcript(page).evaluate(async (region, count) => {
    const times: number[] = []
    region.scrollTop = region.scrollHeight
    let last = await new Promise<number>(requestAnimationFrame)
    for (let frame = 0; frame < count; frame++) {
      // What is above the first page would load older messages, which is another question.
      region.scrollTop = Math.max(region.clientHeight * 2, region.scrollTop - region.clientHeight * 0.4)
      const now = await new Promise<number>(requestAnimationFrame)
      times.push(now - last)
      last = now
    }
    return times
  }, scrolledFrames)

type Report = Parameters<Group>[0]

async function reportReply(report: Report, page: Page, service: StandInService, devTools: CDPSession, count: number) {
  const { work, droppedFrames } = await measureReply(page, service, devTools)
  report({
    name: `Main thread for a piece of a reply with ${count.toLocaleString('en-US')} messages, 95 in 100 within`,
    measured: quantile(work, 0.95),
    limit: 8,
    unit: 'ms',
  })
  report({ name: `… frames dropped during ${pieces} pieces`, measured: droppedFrames, limit: 0, unit: '' })
}

async function prepare(page: Page, service: StandInService): Promise<CDPSession> {
  await rows(page).last().waitFor()
  await pause(3000)
  const devTools = await page.context().newCDPSession(page)
  await devTools.send('Performance.enable', { timeDomain: 'threadTicks' })
  // Its code has run once then, as in an application that is open all day.
  await measureReply(page, service, devTools)
  return devTools
}

export const measureStreaming: Group = async (report) => {
  await onStage({ messages: 50 }, async ({ service, application: { page } }) => {
    await reportReply(report, page, service, await prepare(page, service), 50)
  })
  await onStage({ messages: 5000, historyPageSize: pageSize }, async ({ service, application: { page } }) => {
    const devTools = await prepare(page, service)
    for (const count of [3000, 5000]) {
      while ((await rows(page).count()) < count) await loadOlder(page, service)
      if (count === 3000) {
        const times = await scrollUp(page)
        report({
          name: `Scrolling through 3,000 messages: frames over 32 ms of ${scrolledFrames}`,
          measured: times.filter((time) => time > 32).length,
          limit: 0,
          unit: '',
        })
      }
      await page.getByRole('button', { name: 'Scroll to end' }).click()
      await pause(2000)
      await reportReply(report, page, service, devTools, count)
    }
  })
}
