import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { chromium } from 'playwright-core'
import { findChromium } from '#platform/linux/find-chromium.ts'
import { type Group, median } from './figures.ts'

const core = resolve(process.env.QUILLMAR_BUILD_DIR ?? 'dist', 'core', 'core.mjs')
const blankPage = 'data:text/html,<title>Bare</title><p>Bare'
const isRoot = process.getuid?.() === 0
const rounds = 5

/** Time from the start of the program to the first paint of its page. */
async function timeFirstPaint(program: string, args: readonly string[], isOurs: boolean): Promise<number> {
  const start = Date.now()
  const child = spawn(program, [...args, '--headless', '--remote-debugging-port=0'], {
    stdio: ['ignore', 'ignore', 'pipe'],
    // Nobody signs in here.
    env: { ...process.env, QUILLMAR_DESKTOP_ORIGIN: 'http://127.0.0.1:9' },
  })
  const ended = once(child, 'exit')
  try {
    const address = await new Promise<string>((found, fail) => {
      createInterface({ input: child.stderr }).on('line', (line) => {
        const [, match] = /DevTools listening on (ws:\S+)/.exec(line) ?? []
        if (match) found(match)
      })
      child.once('exit', () => fail(new Error(`${program} ended before its window was there`)))
    })
    // The look at the page must not be part of the start.
    await new Promise((done) => setTimeout(done, 1500))
    const browser = await chromium.connectOverCDP(address)
    const page = browser.contexts()[0]!.pages()[0]!
    if (isOurs) await page.waitForFunction(() => 'quillmar' in globalThis)
    const paint = await page.waitForFunction(() => {
      const [first] = performance.getEntriesByName('first-paint')
      return first && performance.timeOrigin + first.startTime
    })
    const at = Number(await paint.jsonValue())
    await browser.close()
    return at - start
  } finally {
    child.kill('SIGINT')
    await ended
  }
}

export const measureStart: Group = async (report) => {
  const folder = await mkdtemp(join(tmpdir(), 'quillmar-bench-'))
  const bare = [
    `--app=${blankPage}`,
    `--user-data-dir=${join(folder, 'bare')}`,
    '--no-first-run',
    ...(isRoot ? ['--no-sandbox'] : []),
  ]
  const ours = ['--enable-source-maps', core, `--device-app-data=${join(folder, 'ours')}`]
  const times: { bare: number; ours: number }[] = []
  try {
    // The first round only fills the profiles.
    for (let round = 0; round <= rounds; round++)
      times.push({
        bare: await timeFirstPaint(findChromium(), bare, false),
        ours: await timeFirstPaint(process.execPath, ours, true),
      })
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
