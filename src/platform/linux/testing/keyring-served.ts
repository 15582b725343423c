import { setTimeout as pause } from 'node:timers/promises'
import { createClient } from 'dbus-native'

/**
 * A keyring says that it is open a moment before it is on its bus. Whoever asks in between makes the bus start a second
 * one, which is empty and stays.
 */
export async function whenKeyringIsServed(busAddress: string): Promise<{ readonly processId: number }> {
  const client = createClient({ busAddress, plainValues: true, timeout: 3000 })
  client.connection.on('error', () => undefined)
  const ask = (member: string) =>
    client.invoke({
      destination: 'org.freedesktop.DBus',
      path: '/org/freedesktop/DBus',
      interface: 'org.freedesktop.DBus',
      member,
      signature: 's',
      body: ['org.freedesktop.secrets'],
    })
  const signal = AbortSignal.timeout(5000)
  try {
    while (!(await ask('NameHasOwner'))) await pause(10, undefined, { signal })
    return { processId: Number(await ask('GetConnectionUnixProcessID')) }
  } finally {
    client.connection.stream.destroy()
  }
}
