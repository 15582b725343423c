import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { chromium, type Page } from 'playwright-core'

export interface Program {
  readonly path: string
  readonly args: readonly string[]
  readonly env?: NodeJS.ProcessEnv
  /** An expression that holds in its page; a blank one may come before. */
  readonly isThere: string
}

const core = resolve(process.env.QUILLMAR_BUILD_DIR ?? 'dist', 'core', 'core.mjs')

export const application = (dataFolder: string, origin: string): Program => ({
  path: process.execPath,
  args: ['--enable-source-maps', core, `--device-app-data=${dataFolder}`],
  env: { QUILLMAR_DESKTOP_ORIGIN: origin },
  isThere: "'quillmar' in globalThis",
})

/** Starts a program with a window. Its page is looked at only once it stands: the look must not be part of the start. */
export async function afterStart<Result>(
  { path, args, env, isThere }: Program,
  settleMs: number,
  look: (page: Page) => Promise<Result>,
): Promise<Result> {
  const child = spawn(path, [...args, '--headless', '--remote-debugging-port=0'], {
    stdio: ['ignore', 'ignore', 'pipe'],
    env: { ...process.env, ...env },
  })
  const ended = once(child, 'exit')
  try {
    const address = await new Promise<string>((found, fail) => {
      createInterface({ input: child.stderr }).on('line', (line) => {
        const [, match] = /DevTools listening on (ws:\S+)/.exec(line) ?? []
        if (match) found(match)
      })
      child.once('exit', () => fail(new Error(`${path} ended before its window was there`)))
    })
    await new Promise((done) => setTimeout(done, settleMs))
    const browser = await chromium.connectOverCDP(address)
    const page = browser.contexts()[0]!.pages()[0]!
    await page.waitForFunction(isThere)
    const result = await look(page)
    await browser.close()
    return result
  } finally {
    child.kill('SIGINT')
    await ended
  }
}
