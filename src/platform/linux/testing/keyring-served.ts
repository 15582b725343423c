import { setTimeout as pause } from 'node:timers/promises'
import { createClient } from 'dbus-native'

/**
 * A keyring says that it is open a moment before it is on its bus. Whoever asks in between makes the bus start a second
 * one, which is empty and stays.
 */
export async function whenKeyringIsServed(busAddress: string): Promise<void> {
  const client = createClient({ busAddress, plainValues: true, timeout: 3000 })
  client.connection.on('error', () => undefined)
  const isServed = () =>
    client.invoke({
      destination: 'org.freedesktop.DBus',
      path: '/org/freedesktop/DBus',
      interface: 'org.freedesktop.DBus',
      member: 'NameHasOwner',
      signature: 's',
      body: ['org.freedesktop.secrets'],
    })
  const signal = AbortSignal.timeout(5000)
  try {
    while (!(await isServed())) await pause(10, undefined, { signal })
  } finally {
    client.connection.stream.destroy()
  }
}
