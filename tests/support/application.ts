import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { type Browser, chromium, type Page } from 'playwright-core'
import { type Desktop, testBrowser } from './desktop.ts'
import { withRealFocus } from './real-focus.ts'

export const builtCore = resolve(
  import.meta.dirname,
  '../..',
  process.env.QUILLMAR_BUILD_DIR || 'dist',
  'core/core.mjs',
)

/** Root sees neither the browser's sandbox nor its warnings, so some tests run as somebody without any rights. */
export const ordinaryUser = process.getuid?.() === 0 ? 65534 : undefined

export const asUser = (uid: number | undefined) => (uid === undefined ? {} : { uid, gid: uid })

export interface ApplicationOptions {
  readonly origin: string
  /** Keeps its data there; otherwise a folder of its own that goes with it. */
  readonly dataFolder?: string
  /** Opens a real window there; otherwise there is none to see. */
  readonly desktop?: Desktop
  readonly switches?: readonly string[]
  /** Starts this in place of what was built. */
  readonly command?: string
  /** Of another user, which only root may name. */
  readonly uid?: number | undefined
  readonly env?: NodeJS.ProcessEnv
  /** Runs as soon as the browser listens there, before anybody looks at its page. */
  readonly beforeAttach?: (address: string, corePid: number) => Promise<void>
}

export interface Application {
  readonly page: Page
  readonly browser: Browser
  readonly process: ChildProcess
  readonly dataFolder: string
  readonly corePid: number
  /** What the core wrote to standard output and error so far. */
  output(): string
  /** Ends it as Ctrl+C would. */
  quit(): Promise<number | null>
  kill(): Promise<void>
}

const exitOf = (child: ChildProcess) =>
  child.exitCode !== null || child.signalCode !== null
    ? Promise.resolve(child.exitCode)
    : new Promise<number | null>((done) => child.once('exit', (code) => done(code)))

/** Starts the built application, headless unless it is given a desktop, and attaches to its window. */
export async function startApplication(options: ApplicationOptions): Promise<Application> {
  const dataFolder = options.dataFolder ?? (await mkdtemp(join(tmpdir(), 'quillmar-app-')))
  const { XDG_CURRENT_DESKTOP: _, DISPLAY: __, WAYLAND_DISPLAY: ___, ...env } = process.env
  const child = spawn(
    options.command ?? process.execPath,
    [
      // `NODE_OPTIONS=--enable-source-maps` names the sources in what it writes. To read them takes time at each start.
      ...(options.command === undefined ? [builtCore] : []),
      `--device-app-data=${dataFolder}`,
      ...(options.desktop === undefined ? ['--headless'] : []),
      '--remote-debugging-port=0',
      ...(options.switches ?? []),
    ],
    {
      ...asUser(options.uid),
      stdio: ['ignore', 'pipe', 'pipe'],
      env: {
        ...env,
        QUILLMAR_DESKTOP_ORIGIN: options.origin,
        BROWSER: testBrowser,
        ...options.desktop?.env,
        ...options.env,
      },
    },
  )
  const lines: string[] = []
  const address = await new Promise<string>((done, fail) => {
    for (const stream of [child.stdout, child.stderr]) {
      createInterface({ input: stream }).on('line', (line) => {
        lines.push(line)
        const found = /DevTools listening on (ws:\S+)/.exec(line)
        if (found) done(found[1]!)
      })
    }
    child.once('exit', (code) => fail(new Error(`The application ended with ${code}:\n${lines.join('\n')}`)))
  })
  await options.beforeAttach?.(address, child.pid!)
  const endpoint = options.desktop ? await withRealFocus(address) : address
  // On a busy machine the browser is still starting.
  const browser = await chromium.connectOverCDP(endpoint, { timeout: 120_000 })
  const page = await ownPage(browser)
  return {
    page,
    browser,
    process: child,
    dataFolder,
    corePid: child.pid!,
    output: () => lines.join('\n'),
    async quit() {
      child.kill('SIGINT')
      const code = await exitOf(child)
      if (!options.dataFolder) await rm(dataFolder, { recursive: true, force: true, maxRetries: 5 })
      return code
    },
    async kill() {
      child.kill('SIGKILL')
      await exitOf(child)
    },
  }
}

async function ownPage(browser: Browser): Promise<Page> {
  const context = browser.contexts()[0]!
  const page = context.pages()[0] ?? (await context.waitForEvent('page'))
  await page.waitForFunction(() => 'quillmar' in globalThis)
  return page
}
