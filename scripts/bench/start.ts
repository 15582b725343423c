import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { bareWindow } from './bare-window.ts'
import { type Group, median } from './figures.ts'
import { afterStart, application, type Program, typeFirstLetter } from './fresh-start.ts'
import { inTime } from './in-time.ts'
import { treeMemory } from './processes.ts'
import { onStage } from './stage.ts'

const rounds = 5
const longRounds = 3

/** As a program may have written it into a message: a million letters, formatted here and there. */
const longText = 'The *morning* sailing is full, so both cars go at noon.\n\n'.repeat(17_600)

/** What an earlier script of the page told, as the time of this machine. */
interface Moments {
  readonly painted: number
  /** The first frame with the largest text of the page so far. */
  readonly readable: number
  /** The page itself has taken the place of its last view. */
  readonly standing: number
  readonly scriptBytes: number
}

/** Runs in the page, long after its start. */
const readMoments = (page: Page): Promise<Moments> =>
  page.evaluate(async () => {
    type Paint = PerformanceEntry & { readonly paintTime: number; readonly element: Element | null }
    const contents = await new Promise<PerformanceEntryList>((report) => {
      new PerformanceObserver((list) => report(list.getEntries())).observe({
        type: 'largest-contentful-paint',
        buffered: true,
      })
    })
    const [firstPaint] = performance.getEntriesByName('first-paint') as unknown as readonly Paint[]
    // What the first frame showed as plain text is gone from the page once it is formatted.
    const workspace = (contents as unknown as readonly Paint[]).find(
      ({ element }) => !element || element.closest('[role="region"][aria-label="Conversation"]'),
    )
    const readable = (workspace ?? firstPaint!).paintTime
    const scripts = (performance.getEntriesByType('resource') as PerformanceResourceTiming[]).filter(
      ({ name, startTime }) => name.endsWith('.js') && startTime <= readable,
    )
    return {
      painted: performance.timeOrigin + firstPaint!.paintTime,
      readable: performance.timeOrigin + readable,
      standing: performance.timeOrigin + (performance.getEntriesByName('page-stands')[0]?.startTime ?? readable),
      scriptBytes: scripts.reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0),
    }
  })

/** By then the browser has let go of what only the start needed. */
const restMs = 60_000
const restingMemory = (program: Program) => afterStart(program, restMs, (_, pid) => treeMemory(pid))

async function timeStart(program: Program) {
  const start = Date.now()
  const moments = await afterStart(program, 3000, readMoments)
  return {
    painted: moments.painted - start,
    readable: moments.readable - start,
    standing: moments.standing - start,
    bytes: moments.scriptBytes,
  }
}

/** Each round starts a bare window and the application, since the machine may be quicker or slower a minute later. */
export const measureStart: Group = (report) =>
  onStage({ messages: 80 }, async ({ origin, service, application: first }) => {
    await first.page.getByRole('textbox', { name: 'Message Juniper' }).waitFor()
    // For the rest of the first synchronisation, which a later start finds in the file.
    await first.page.waitForTimeout(5000)
    await inTime('the end of the first start', first.quit)
    const folder = await mkdtemp(join(tmpdir(), 'quillmar-bench-'))
    const bare = bareWindow(folder)
    const ours = application(first.dataFolder, origin)
    type Times = Awaited<ReturnType<typeof timeStart>>
    const times: { bare: Times; ours: Times; letter: number }[] = []
    const longTimes: Times[] = []
    const memory = { ours: 0, bare: 0 }
    try {
      // The first round only fills the profiles.
      for (let round = 0; round <= rounds; round++)
        times.push({ bare: await timeStart(bare), ours: await timeStart(ours), letter: await typeFirstLetter(ours) })
      // One after the other: side by side they would share what belongs to the browser.
      memory.ours = await restingMemory(ours)
      memory.bare = await restingMemory(bare)
      const { messages } = service.state.organizations[0]!.agents[0]!.conversations.get('main')!
      messages.push({ ...messages.at(-1)!, id: 'msg_long', text: longText })
      // The first one only brings it into the cache.
      for (let round = 0; round <= longRounds; round++) longTimes.push(await timeStart(ours))
    } finally {
      await rm(folder, { recursive: true, force: true, maxRetries: 5 })
    }
    const counted = times.slice(1)
    const of = (pick: (round: (typeof times)[number]) => number) => median(counted.map(pick))
    const barePaint = of((round) => round.bare.painted)
    const besideBare = (name: string, measured: number, limit: number) =>
      report({ name, measured: measured / barePaint, limit, unit: 'times' })
    besideBare(
      'Start to first paint, against a bare window',
      of((round) => round.ours.painted),
      1.2,
    )
    besideBare(
      '… to the cached roster and conversation',
      of((round) => round.ours.readable),
      1.2,
    )
    besideBare(
      '… to the page itself, where the last view stood',
      of((round) => round.ours.standing),
      1.5,
    )
    besideBare(
      '… to a letter typed in the message box',
      of((round) => round.letter),
      1.4,
    )
    report({
      name: 'A million letters in the last message delay the page by',
      measured: median(longTimes.slice(1).map(({ standing }) => standing)) - of((round) => round.ours.standing),
      limit: 1000,
      unit: 'ms',
    })
    report({
      name: 'Memory of the signed-in application at rest, against a bare window',
      measured: memory.ours / memory.bare,
      limit: 1.5,
      unit: 'times',
    })
    report({
      // With the code that came late in the last start. The build watches over what every start needs.
      name: 'Script that arrives before the workspace is readable',
      measured: of((round) => round.ours.bytes) / 1e6,
      limit: 1.5,
      unit: 'MB',
    })
  })
