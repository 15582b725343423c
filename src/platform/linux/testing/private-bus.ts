import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { whenKeyringIsServed } from './keyring-served.ts'

export interface PrivateBus {
  readonly address: string
  /** A keyring of its own that is open already. */
  startKeyring(): Promise<void>
  stop(): Promise<void>
}

/** A message bus for one test. `dataFolder` keeps the keyring's file from one bus to the next. */
export async function startPrivateBus(dataFolder?: string): Promise<PrivateBus> {
  const folder = mkdtempSync(join(tmpdir(), 'quillmar-bus-'))
  const env = { ...process.env, XDG_DATA_HOME: dataFolder ?? folder, XDG_RUNTIME_DIR: folder }
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [address] = (await once(createInterface({ input: bus.stdout! }), 'line')) as [string]
  return {
    address,
    async startKeyring() {
      // Goes on by itself once it is ready, and ends with its bus.
      const keyring = spawn('gnome-keyring-daemon', ['--unlock', '--components=secrets'], {
        env: { ...env, DBUS_SESSION_BUS_ADDRESS: address },
        stdio: ['pipe', 'ignore', 'ignore'],
      })
      keyring.stdin.end('test')
      await once(keyring, 'exit')
      await whenKeyringIsServed(address)
    },
    async stop() {
      if (bus.exitCode === null && bus.signalCode === null) {
        bus.kill()
        await once(bus, 'exit')
      }
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
