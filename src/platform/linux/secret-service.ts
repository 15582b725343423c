import { randomBytes } from 'node:crypto'
import { NotAvailable } from '../contract.ts'
import { type Bus, type BusObject, connectSessionBus, noTimeout } from './bus.ts'

const service = 'org.freedesktop.secrets'
const secrets: BusObject = { service, path: '/org/freedesktop/secrets', interface: 'org.freedesktop.Secret.Service' }
const keyLength = 32
/** A desktop that is just starting has a keyring that is slow to answer, not one that holds nothing. */
const answerTimeoutMs = 60_000

/** Settles with what the person's answer brought, however long the prompt stays open. */
async function answerOf(bus: Bus, prompt: string): Promise<unknown> {
  if (prompt === '/') return null
  const object = { service, path: prompt, interface: 'org.freedesktop.Secret.Prompt' }
  const { promise, resolve, reject } = Promise.withResolvers<unknown>()
  // Also when the prompt cannot be shown at all.
  promise.catch(() => undefined)
  const gone = () => reject(new NotAvailable('The keyring ended'))
  bus.onEnded(gone)
  await Promise.all([
    bus.watch({ path: prompt, interface: object.interface }, ({ member, body: [isDismissed, result] }) => {
      if (member !== 'Completed') return
      if (isDismissed) reject(new NotAvailable('The keyring stayed locked'))
      else resolve(result)
    }),
    bus.watch(
      { path: '/org/freedesktop/DBus', interface: 'org.freedesktop.DBus' },
      ({ member, body: [name, , newOwner] }) => {
        if (member === 'NameOwnerChanged' && name === service && newOwner === '') gone()
      },
    ),
  ])
  // Some keyrings answer this only when the person has.
  await Promise.race([promise, bus.call(object, 'Prompt', 's', [''], noTimeout)])
  return promise
}

async function unlock(bus: Bus, path: string): Promise<void> {
  const [, prompt] = await bus.call<[string[], string]>(secrets, 'Unlock', 'ao', [[path]])
  await answerOf(bus, prompt)
}

/** The keyring that takes new secrets. Its first one is made here, under a password that the person then chooses. */
async function openDefaultKeyring(bus: Bus, onlyExisting: boolean): Promise<string> {
  const existing = await bus.call<string>(secrets, 'ReadAlias', 's', ['default'])
  if (existing !== '/') {
    await unlock(bus, existing)
    return existing
  }
  if (onlyExisting) throw new NotAvailable('There is no keyring yet')
  const { Variant } = await import('dbus-native')
  const properties = [['org.freedesktop.Secret.Collection.Label', new Variant('s', 'Default keyring')]]
  const [made, prompt] = await bus.call<[string, string]>(secrets, 'CreateCollection', 'a{sv}s', [
    properties,
    'default',
  ])
  return made === '/' ? String(await answerOf(bus, prompt)) : made
}

async function findKey(bus: Bus, session: string, pairs: [string, string][]): Promise<Buffer | null> {
  const [unlocked, locked] = await bus.call<[string[], string[]]>(secrets, 'SearchItems', 'a{ss}', [pairs])
  const found = unlocked[0] ?? locked[0]
  if (found === undefined) return null
  if (unlocked[0] === undefined) await unlock(bus, found)
  const item = { service, path: found, interface: 'org.freedesktop.Secret.Item' }
  const [, , key] = await bus.call<[string, Buffer, Buffer]>(item, 'GetSecret', 'o', [session])
  if (key.byteLength !== keyLength) throw new NotAvailable('The keyring holds an unknown key')
  return key
}

async function readOrMakeKey(
  bus: Bus,
  label: string,
  attributes: Record<string, string>,
  onlyExisting: boolean,
): Promise<Buffer> {
  const { Variant } = await import('dbus-native')
  const [, session] = await bus.call<[unknown, string]>(secrets, 'OpenSession', 'sv', ['plain', new Variant('s', '')])
  const pairs = Object.entries(attributes)
  const existing = await findKey(bus, session, pairs)
  if (existing) return existing

  const keyring = await openDefaultKeyring(bus, onlyExisting)
  // Some keyrings tell nothing of what they hold while they are locked.
  const hidden = await findKey(bus, session, pairs)
  if (hidden) return hidden
  if (onlyExisting) throw new NotAvailable('The keyring holds no key of ours')
  const key = randomBytes(keyLength)
  const [, prompt] = await bus.call<[string, string]>(
    { service, path: keyring, interface: 'org.freedesktop.Secret.Collection' },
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
  await answerOf(bus, prompt)
  return key
}

/** The application's own key, the same at every start. Rejects where the machine keeps no secrets. */
export async function readProtectionKey(applicationName: string, onlyExisting = false): Promise<Buffer> {
  const bus = await connectSessionBus(answerTimeoutMs)
  try {
    const attributes = { application: applicationName, purpose: 'protected-storage' }
    return await readOrMakeKey(bus, `${applicationName} Safe Storage`, attributes, onlyExisting)
  } finally {
    bus.close()
  }
}
