import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { findChromium } from '#platform/linux/find-chromium.ts'
import { type Group, median } from './figures.ts'
import { afterStart, application, type Program } from './fresh-start.ts'

const blankPage = 'data:text/html,<title>Bare</title><p>Bare'
const isRoot = process.getuid?.() === 0
const rounds = 5

/** Time from the start of the program to the first paint of its page. */
async function timeFirstPaint(program: Program): Promise<number> {
  const start = Date.now()
  const at = await afterStart(program, 1500, async (page) => {
    const paint = await page.waitForFunction(() => {
      const [first] = performance.getEntriesByName('first-paint')
      return first && performance.timeOrigin + first.startTime
    })
    return Number(await paint.jsonValue())
  })
  return at - start
}

export const measureStart: Group = async (report) => {
  const folder = await mkdtemp(join(tmpdir(), 'quillmar-bench-'))
  const noSandbox = isRoot ? ['--no-sandbox'] : []
  const bare = {
    path: findChromium(),
    args: [`--app=${blankPage}`, `--user-data-dir=${join(folder, 'bare')}`, '--no-first-run', ...noSandbox],
    isThere: 'true',
  }
  // Nobody signs in here.
  const ours = application(join(folder, 'ours'), 'http://127.0.0.1:9')
  const times: { bare: number; ours: number }[] = []
  try {
    // The first round only fills the profiles.
    for (let round = 0; round <= rounds; round++)
      times.push({ bare: await timeFirstPaint(bare), ours: await timeFirstPaint(ours) })
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
  const counted = times.slice(1)
  report({
    name: 'Start to first paint, against a bare window',
    measured: median(counted.map((time) => time.ours)) / median(counted.map((time) => time.bare)),
    limit: 1.3,
    unit: 'times',
  })
}
