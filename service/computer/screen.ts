import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { pause } from '#shared/clock.ts'
import { findBrowserProgram } from '#platform/linux/find-chromium.ts'

export interface Screen {
  readonly display: string
  /** Where the screen speaks RFB. */
  readonly socketPath: string
  close(): void
}

/** A screen that can only be seen from afar, with a window manager. */
export async function openScreen(folder: string): Promise<Screen> {
  const socketPath = join(folder, 'vnc')
  const server = spawn(
    'Xtigervnc',
    [
      ...['-displayfd', '1', '-geometry', '1280x800', '-depth', '24', '-desktop', 'Agent'],
      ...['-rfbunixpath', socketPath, '-rfbport', '-1', '-SecurityTypes', 'None', '-nolisten', 'tcp'],
    ],
    { stdio: ['ignore', 'pipe', 'ignore'] },
  )
  const number = await new Promise<string>((resolve, reject) => {
    server.once('error', reject)
    server.once('exit', () => reject(new Error('The screen did not open.')))
    createInterface({ input: server.stdout }).once('line', resolve)
  })
  const display = `:${number}`
  // It ends with its screen.
  await once(
    spawn('openbox', ['--sm-disable'], { env: { ...process.env, DISPLAY: display }, stdio: 'ignore' }),
    'spawn',
  )
  return { display, socketPath, close: () => server.kill() }
}

export interface ScreenBrowser {
  readonly address: string
  readonly process: ChildProcess
}

/** A browser with a window, which also speaks DevTools. */
export async function openBrowser(display: string, folder: string, startPage: string): Promise<ScreenBrowser> {
  const profile = join(folder, 'browser')
  mkdirSync(profile, { recursive: true })
  const browser = spawn(
    findBrowserProgram(),
    [
      `--user-data-dir=${profile}`,
      '--remote-debugging-port=0',
      // It draws twice as many pictures a second this way on a screen without a graphics card.
      '--disable-gpu',
      '--password-store=basic',
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-sync',
      '--disable-background-networking',
      '--disable-component-update',
      '--start-maximized',
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
      startPage,
    ],
    { env: { ...process.env, DISPLAY: display }, stdio: 'ignore' },
  )
  for (const end = Date.now() + 30_000; Date.now() < end; await pause(50)) {
    try {
      const [port, path] = readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').trim().split('\n')
      if (port && path) return { address: `ws://127.0.0.1:${port}${path}`, process: browser }
    } catch {
      if (browser.exitCode !== null) break
    }
  }
  throw new Error('The browser of the computer did not start.')
}
