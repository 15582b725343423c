import { spawn } from 'node:child_process'
import { mkdir } from 'node:fs/promises'
import { createInterface } from 'node:readline'
import { whenKeyringIsServed } from '#platform/linux/testing/keyring-served.ts'

export interface PrivateBus {
  readonly address: string
  close(): void
}

// The bus lives as long as its standard input, so it ends with us, however we end.
const session = `
  printf %s "$KEYRING_PASSWORD" | gnome-keyring-daemon --unlock --components=secrets >/dev/null 2>&1 &&
  printf '%s\\n' "$DBUS_SESSION_BUS_ADDRESS" && exec cat >/dev/null`

/** A session bus with an unlocked keyring of its own, for machines that run no Secret Service. */
export async function startPrivateBus(keyringFolder: string, password: string): Promise<PrivateBus> {
  await mkdir(keyringFolder, { recursive: true, mode: 0o700 })
  const bus = spawn('dbus-run-session', ['--', 'sh', '-c', session], {
    detached: true,
    stdio: ['pipe', 'pipe', 'ignore'],
    env: { ...process.env, XDG_DATA_HOME: keyringFolder, KEYRING_PASSWORD: password },
  })
  const address = await new Promise<string>((resolve, reject) => {
    const fail = () => reject(new Error('Could not start a private keyring. Is gnome-keyring installed?'))
    bus.once('error', fail)
    bus.once('exit', fail)
    createInterface({ input: bus.stdout }).once('line', resolve)
  })
  bus.stdin.on('error', () => undefined)
  await whenKeyringIsServed(address)
  return { address, close: () => bus.stdin.end() }
}
