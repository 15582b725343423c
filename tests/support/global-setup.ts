import { readProtectionKey } from '#platform/linux/secret-service.ts'
import { startPrivateBus } from '#platform/linux/testing/private-bus.ts'

/** One bus with a keyring for all tests, whatever the machine runs. */
export default async function setup(): Promise<() => Promise<void>> {
  const bus = await startPrivateBus()
  await bus.startKeyring()
  process.env.DBUS_SESSION_BUS_ADDRESS = bus.address
  // Several first starts at once, which one person never has, would each make a key.
  await readProtectionKey('Quillmar Dev')
  return bus.stop
}
