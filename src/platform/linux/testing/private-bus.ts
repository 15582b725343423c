import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { whenKeyringIsServed } from './keyring-served.ts'

export interface PrivateBus {
  readonly address: string
  /** A keyring of its own that is open already. */
  startKeyring(password?: string): Promise<void>
  stop(): Promise<void>
}

// It lives as long as its standard input, so it ends with us, however we end.
const session = `printf '%s\\n' "$DBUS_SESSION_BUS_ADDRESS"; exec cat >/dev/null`

/** A bus starts those of the desktop that are installed, which have no display here, or answer in place of a test's own. */
const unwanted = ['org.freedesktop.portal.Desktop', 'org.freedesktop.Notifications']

function leaveOut(services: readonly string[], runtimeFolder: string): void {
  const folder = join(runtimeFolder, 'dbus-1', 'services')
  mkdirSync(folder, { recursive: true })
  for (const name of services) {
    writeFileSync(join(folder, `${name}.service`), `[D-BUS Service]\nName=${name}\nExec=/bin/false\n`)
  }
}

/**
 * A message bus away from the person's own. `dataFolder` keeps the keyring's file from one bus to the next. What its
 * services ask, they ask on `display`, or not at all.
 */
export async function startPrivateBus(dataFolder?: string, display?: string): Promise<PrivateBus> {
  const folder = mkdtempSync(join(tmpdir(), 'quillmar-bus-'))
  if (dataFolder) mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
  leaveOut(unwanted, folder)
  // Otherwise the keyring would find the one of the person's session and open that.
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...own } = process.env
  const env = {
    ...own,
    XDG_DATA_HOME: dataFolder ?? folder,
    XDG_RUNTIME_DIR: folder,
    ...(display !== undefined && { DISPLAY: display }),
  }
  const bus = spawn('dbus-run-session', ['--', 'sh', '-c', session], {
    detached: true,
    stdio: ['pipe', 'pipe', 'ignore'],
    env,
  })
  bus.stdin.on('error', () => undefined)
  const address = await new Promise<string>((resolve, reject) => {
    const fail = () => reject(new Error('Could not start a private message bus. Is dbus installed?'))
    bus.once('error', fail)
    bus.once('exit', fail)
    createInterface({ input: bus.stdout }).once('line', resolve)
  })
  let isStopped = false
  /** It ends with its bus. */
  const runKeyring = (password: string): Promise<never> =>
    new Promise((_, reject) => {
      const keyring = spawn('gnome-keyring-daemon', ['--foreground', '--replace', '--unlock', '--components=secrets'], {
        // So that an interrupt from the terminal reaches only us.
        detached: true,
        env: { ...env, DBUS_SESSION_BUS_ADDRESS: address },
        stdio: ['pipe', 'ignore', 'ignore'],
      })
      keyring.unref()
      keyring.stdin.on('error', () => undefined).end(password)
      keyring.once('error', (cause) => {
        reject(new Error('Could not start a private keyring. Is gnome-keyring installed?', { cause }))
      })
      // Now and then it crashes, and every test that is still to come would fail.
      keyring.once('exit', (_code, signal) => {
        if (signal === 'SIGTRAP' && !isStopped) runKeyring(password).catch(console.error)
      })
    })
  return {
    address,
    async startKeyring(password = 'test') {
      await Promise.race([runKeyring(password), whenKeyringIsServed(address)])
    },
    async stop() {
      isStopped = true
      if (bus.exitCode === null && bus.signalCode === null) {
        bus.stdin.end()
        await once(bus, 'exit')
      }
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}
