import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { DesktopBridge } from '#bridge/operations.ts'
import type { StandInService } from '../../service/create-service.ts'
import { type Group, median, quantile } from './figures.ts'
import { processorTime } from './processes.ts'
import { onStage, type Stage } from './stage.ts'

/** Not the one on screen, which would follow the events too. */
const agent = 'agent_ledger'
const bytesPath = `/api/v1/organizations/org_tern/agents/${agent}/bench_bytes`
const size = 8 * 1024 * 1024

/** The page's window, as functions that run there see it. */
type PageGlobal = { quillmar: DesktopBridge; received: number[] }

function addBytesRoutes({ app }: StandInService): void {
  const bytes = new Uint8Array(size).fill(7)
  app.get(bytesPath, () => new Response(bytes, { headers: { 'Content-Type': 'application/octet-stream' } }))
  app.put(bytesPath, async (c) => c.json({ received: (await c.req.arrayBuffer()).byteLength }))
}

const timeSmallCalls = (page: Page) =>
  page.evaluate(async () => {
    const { quillmar } = globalThis as unknown as PageGlobal
    const times: number[] = []
    // The page's clock is coarse, so each time is that of ten calls in turn.
    for (let round = 0; round < 100; round++) {
      const start = performance.now()
      for (let turn = 0; turn < 10; turn++) await quillmar.appUpdateStatus()
      times.push((performance.now() - start) / 10)
    }
    return times
  })

const timeBytes = (page: Page, method: 'GET' | 'PUT') =>
  page.evaluate(
    async ([path, way, length]) => {
      const { quillmar } = globalThis as unknown as PageGlobal
      const times: number[] = []
      for (let round = 0; round < 7; round++) {
        const bytes = way === 'PUT' ? new Uint8Array(length).fill(round) : undefined
        const start = performance.now()
        const { status, body } = await quillmar.request({ method: way, path, ...(bytes && { bytes }) })
        times.push(performance.now() - start)
        const arrived = bytes ? JSON.parse(new TextDecoder().decode(body)).received : body.length
        if (status !== 200 || arrived !== length) throw new Error(`${way} ended with ${status} and ${arrived} bytes`)
      }
      return times
    },
    [bytesPath, method, size] as const,
  )

const eventCount = 2000

/** Sends 1,000 events a second and tells how late each one was in the page. */
async function timeEvents({ service, application: { page } }: Stage): Promise<number[]> {
  await page.evaluate((agentId) => {
    const scope = globalThis as unknown as PageGlobal
    scope.received = []
    let isOpen = false
    const opened = new Promise<void>((resolve) => {
      scope.quillmar.onStream(({ id, type, data }) => {
        if (id !== 'bench') return
        if (type === 'reasoning') scope.received.push(Date.now() - JSON.parse(data!).sent)
        else if (!isOpen) resolve()
        isOpen = true
      })
    })
    scope.quillmar.startStream({ id: 'bench', agentId, conversationId: 'main' }).catch(console.error)
    return opened
  }, agent)
  const start = performance.now()
  for (let sent = 0; sent < eventCount;) {
    const due = Math.min(eventCount, Math.floor(performance.now() - start))
    for (; sent < due; sent++)
      service.publish(agent, 'main', 'reasoning', { run_id: 'run_bench', title: 'Counting', sent: Date.now() })
    await pause(1)
  }
  await pause(500)
  return page.evaluate(() => (globalThis as unknown as PageGlobal).received)
}

/** After the sign-in the workspace loads what the person may open next; half a minute later the core frees memory. */
const settleMs = 45_000
/** In this time it asks once for everything that it asks for regularly. */
const restMs = 30_000

export const measureBridge: Group = (report) =>
  onStage(
    {},
    async (stage) => {
      const { page, corePid } = stage.application
      await pause(settleMs)
      const before = await processorTime(corePid)
      await pause(restMs)
      const used = (await processorTime(corePid)) - before
      report({ name: 'Core at rest, of one processor', measured: (100 * used) / restMs, limit: 0.5, unit: '%' })

      await timeSmallCalls(page)
      report({ name: 'A small bridge call', measured: median(await timeSmallCalls(page)), limit: 1, unit: 'ms' })
      report({
        name: '8 MiB to the service',
        measured: median(await timeBytes(page, 'PUT')),
        limit: 300,
        unit: 'ms',
      })
      report({
        name: '8 MiB from the service',
        measured: median(await timeBytes(page, 'GET')),
        limit: 300,
        unit: 'ms',
      })
      const delays = await timeEvents(stage)
      report({ name: '1,000 events a second: lost', measured: eventCount - delays.length, limit: 0, unit: '' })
      report({ name: '… 99 in 100 arrive within', measured: quantile(delays, 0.99), limit: 10, unit: 'ms' })
    },
    addBytesRoutes,
  )
