import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { readProtectionKey } from '#platform/linux/secret-service.ts'
import { startPrivateBus } from '../../scripts/private-bus.ts'

/** One bus with a keyring for all tests, whatever the machine runs. */
export default async function setup(): Promise<() => Promise<void>> {
  const folder = await mkdtemp(join(tmpdir(), 'quillmar-bus-'))
  const bus = await startPrivateBus(folder, 'tests')
  process.env.DBUS_SESSION_BUS_ADDRESS = bus.address
  // Several first starts at once, which one person never has, would each make a key.
  await readProtectionKey('Quillmar Dev')
  return async () => {
    bus.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
