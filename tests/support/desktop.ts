import { type ChildProcessByStdio, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Readable } from 'node:stream'
import { promisify } from 'node:util'

export interface Desktop {
  /** Programs that get it open their windows here, and web addresses in the browser of the tests. */
  readonly env: NodeJS.ProcessEnv
  /** What a person does with mouse, keyboard and windows, in the words of xdotool. Gives what it prints. */
  act(...command: readonly string[]): Promise<string>
  close(): Promise<void>
}

const run = promisify(execFile)

export const testBrowser = join(import.meta.dirname, 'browser.mjs')

const browserEntry = `[Desktop Entry]
Type=Application
Name=Browser of the tests
Exec=${testBrowser} %u
`
const defaultPrograms = `[Default Applications]
x-scheme-handler/http=test-browser.desktop
x-scheme-handler/https=test-browser.desktop
`

async function writeSettings(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'quillmar-desktop-'))
  await mkdir(join(folder, 'applications'))
  await writeFile(join(folder, 'applications', 'test-browser.desktop'), browserEntry)
  await writeFile(join(folder, 'mimeapps.list'), defaultPrograms)
  return folder
}

/** What it prints first, once it is ready. */
const firstLine = (child: ChildProcessByStdio<null, Readable, null>) =>
  new Promise<string>((resolve, reject) => {
    child.once('error', reject)
    child.once('exit', () => reject(new Error('It ended at its start.')))
    createInterface({ input: child.stdout }).once('line', resolve)
  })

/** A screen that nobody sees, with a window manager, so that windows are minimised, maximised and focused for real. */
export async function openDesktop(size = '1600x1000'): Promise<Desktop> {
  const screen = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', `${size}x24`, '-nolisten', 'tcp'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const display = await firstLine(screen).catch((cause: unknown) => {
    throw new Error('Could not open a virtual screen. Is xvfb installed?', { cause })
  })
  const settings = await writeSettings()
  const env = { DISPLAY: `:${display}`, XDG_CONFIG_HOME: settings, XDG_DATA_HOME: settings }
  const options = { env: { ...process.env, ...env } }
  const close = async () => {
    screen.kill()
    if (screen.exitCode === null && screen.signalCode === null) await once(screen, 'exit')
    await rm(settings, { recursive: true, force: true })
  }
  try {
    // It ends with its screen. A window that stood there before it could never be maximised.
    const manager = spawn('openbox', ['--sm-disable', '--startup', 'echo ready'], {
      ...options,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    await firstLine(manager)
  } catch (cause) {
    await close()
    throw new Error('Could not start a window manager. Is openbox installed?', { cause })
  }
  return { env, close, act: async (...command) => (await run('xdotool', command, options)).stdout.trim() }
}
