import { randomBytes } from 'node:crypto'
import { NotAvailable } from '../contract.ts'
import { type Bus, type BusObject, connectSessionBus } from './bus.ts'

const service = 'org.freedesktop.secrets'
const secrets: BusObject = { service, path: '/org/freedesktop/secrets', interface: 'org.freedesktop.Secret.Service' }
const keyLength = 32
/** Somebody types a password meanwhile. */
const promptTimeoutMs = 120_000

/** Settles once the person has answered the prompt, if the service needs one. */
async function unlock(bus: Bus, path: string): Promise<void> {
  const [, prompt] = await bus.call<[string[], string]>(secrets, 'Unlock', 'ao', [[path]])
  if (prompt === '/') return
  const object = { service, path: prompt, interface: 'org.freedesktop.Secret.Prompt' }
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const timer = setTimeout(() => reject(new NotAvailable('The keyring stayed locked')), promptTimeoutMs)
  try {
    await bus.watch({ path: prompt, interface: object.interface }, ({ member, body: [isDismissed] }) => {
      if (member !== 'Completed') return
      if (isDismissed) reject(new NotAvailable('The keyring stayed locked'))
      else resolve()
    })
    bus.onEnded(() => reject(new NotAvailable('The message bus ended')))
    await bus.call(object, 'Prompt', 's', [''])
    await promise
  } finally {
    clearTimeout(timer)
    promise.catch(() => undefined)
  }
}

async function readOrMakeKey(bus: Bus, label: string, attributes: Record<string, string>): Promise<Buffer> {
  const { Variant } = await import('dbus-native')
  const [, session] = await bus.call<[unknown, string]>(secrets, 'OpenSession', 'sv', ['plain', new Variant('s', '')])
  const pairs = Object.entries(attributes)
  const [unlocked, locked] = await bus.call<[string[], string[]]>(secrets, 'SearchItems', 'a{ss}', [pairs])
  const found = unlocked[0] ?? locked[0]
  if (found !== undefined) {
    if (unlocked[0] === undefined) await unlock(bus, found)
    const item = { service, path: found, interface: 'org.freedesktop.Secret.Item' }
    const [, , key] = await bus.call<[string, Buffer, Buffer]>(item, 'GetSecret', 'o', [session])
    if (key.byteLength !== keyLength) throw new NotAvailable('The keyring holds an unknown key')
    return key
  }

  const collection = await bus.call<string>(secrets, 'ReadAlias', 's', ['default'])
  if (collection === '/') throw new NotAvailable('This person has no keyring yet')
  await unlock(bus, collection)
  const key = randomBytes(keyLength)
  await bus.call(
    { service, path: collection, interface: 'org.freedesktop.Secret.Collection' },
    'CreateItem',
    'a{sv}(oayays)b',
    [
      [
        ['org.freedesktop.Secret.Item.Label', new Variant('s', label)],
        ['org.freedesktop.Secret.Item.Attributes', new Variant('a{ss}', pairs)],
      ],
      [session, Buffer.alloc(0), key, 'application/octet-stream'],
      true,
    ],
  )
  return key
}

/** The application's own key, the same at every start. Rejects where the machine keeps no secrets. */
export async function readProtectionKey(applicationName: string): Promise<Buffer> {
  const bus = await connectSessionBus()
  try {
    return await readOrMakeKey(bus, `${applicationName} Safe Storage`, {
      application: applicationName,
      purpose: 'protected-storage',
    })
  } finally {
    bus.close()
  }
}
