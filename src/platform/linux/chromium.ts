import { spawn } from 'node:child_process'
import { statfsSync } from 'node:fs'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { pause } from '#shared/clock.ts'
import { connectDevTools, type DevToolsConnection } from '../devtools/connection.ts'
import { pipeLink } from '../devtools/pipe.ts'
import { findBrowserProgram } from './find-chromium.ts'
import { dropStaleLock } from './profile-lock.ts'
import { adjustPreferences } from './profile-preferences.ts'

export interface ChromiumOptions {
  /** Its own, never the person's. */
  readonly profileFolder: string
  readonly startPage: string
  readonly windowClass: string
  readonly extraSwitches: readonly string[]
}

export interface BrowserProcessOptions {
  readonly profileFolder: string
  readonly switches: readonly string[]
  readonly environment?: NodeJS.ProcessEnv
}

export interface Chromium {
  readonly connection: DevToolsConnection
  readonly processId: number | undefined
  /** Settles when the process has ended, with what it last complained about. */
  readonly ended: Promise<{ readonly complaint: string }>
  /** Lets it store what the page kept, then waits for its end. */
  close(): Promise<void>
}

/** With less the browser crashes, as Debian found. */
const neededSharedMemory = 3.8 * 2 ** 30

function hasSharedMemory(): boolean {
  try {
    const { bavail, bsize } = statfsSync('/dev/shm')
    return bavail * bsize >= neededSharedMemory
  } catch {
    return false
  }
}

function windowSwitches(options: ChromiumOptions): string[] {
  return [
    `--app=${options.startPage}`,
    // Otherwise it would ask the person for a keyring of its own.
    '--password-store=basic',
    `--class=${options.windowClass}`,
    '--disable-background-timer-throttling',
    // Else a page that is busy for half a second cannot refuse to be closed.
    '--disable-hang-monitor',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    // On Linux the browser runs it without a sandbox anyway, so that a process of its own would only take memory.
    '--enable-features=NetworkServiceInProcess2',
    // Only our own site loads here. Without its isolation and with this limit its page takes over the blank page's process.
    '--disable-features=SitePerProcess,NetworkTimeServiceQuerying',
    '--renderer-process-limit=1',
    // Room for what lives shortly. With more the page is no quicker, and a long reply leaves it with up to 50 MB for nothing.
    '--js-flags=--max-semi-space-size=2',
    ...options.extraSwitches,
  ]
}

function commonSwitches(profileFolder: string): string[] {
  return [
    `--user-data-dir=${profileFolder}`,
    '--remote-debugging-pipe=cbor',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-sync',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-extensions',
    // For accounts and updates of its own it would still ask its maker at each start. The shorter `--gaia-url` would show
    // everybody a warning above the page.
    '--gaia-config-contents={"urls":{"gaia_url":{"url":"https://nobody.invalid"}}}',
    '--component-updater=url-source=https://nobody.invalid',
    // Root cannot have the sandbox; the second switch hides the warning about that.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ...(hasSharedMemory() ? [] : ['--disable-dev-shm-usage']),
  ]
}

export function startChromium(options: ChromiumOptions): Chromium {
  return startBrowserProcess({ profileFolder: options.profileFolder, switches: windowSwitches(options) })
}

export function startBrowserProcess({ profileFolder, switches, environment }: BrowserProcessOptions): Chromium {
  dropStaleLock(profileFolder)
  adjustPreferences(profileFolder)
  // In a session of its own, so that an interrupt from the terminal reaches only us and things end in order.
  const child = spawn(findBrowserProgram(), [...commonSwitches(profileFolder), ...switches], {
    detached: true,
    env: environment ?? process.env,
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  })
  let complaint = ''
  createInterface({ input: child.stderr! }).on('line', (line) => {
    if (line.startsWith('DevTools listening on ')) process.stderr.write(`${line}\n`)
    else if (line.includes(':ERROR:')) complaint = line.replace(/^\[[^\]]*\]\s*/, '')
  })

  const connection = connectDevTools(pipeLink(child.stdio[3] as Writable, child.stdio[4] as Readable))
  const ended = new Promise<{ complaint: string }>((resolve) => {
    child.once('error', (error) => resolve({ complaint: error.message }))
    child.once('close', () => resolve({ complaint }))
    // A helper process may hold the error output open for longer.
    child.once('exit', () => setTimeout(() => resolve({ complaint }), 200))
  })

  const endedWithin = async (ms: number) => {
    const waiting = new AbortController()
    const isEnded = await Promise.race([ended.then(() => true), pause(ms, waiting.signal).then(() => false)])
    waiting.abort()
    return isEnded
  }

  const signalAll = (signal: NodeJS.Signals) => {
    try {
      process.kill(-child.pid!, signal)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ESRCH') throw error
    }
  }

  return {
    connection,
    processId: child.pid,
    ended,
    async close() {
      connection.browser.send('Browser.close').catch(() => undefined)
      if (await endedWithin(8000)) return
      signalAll('SIGTERM')
      if (await endedWithin(2000)) return
      signalAll('SIGKILL')
      await ended
    },
  }
}
