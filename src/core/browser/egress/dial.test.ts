import { getEventListeners } from 'node:events'
import { networkInterfaces } from 'node:os'
import { Socket, type TcpNetConnectOpts } from 'node:net'
import { expect, test } from 'vitest'
import { blockedDestination, dialPublicDestination } from './dial.ts'

const site = '93.184.215.14'
const own = Object.values(networkInterfaces())
  .flatMap((addresses) => addresses ?? [])
  .map(({ address }) => address)

/** Names as a hostile site's own server would answer them. */
const names: Record<string, readonly string[]> = {
  'site.example': [site, '2606:2800:21f:cb07:6820:80da:af6b:8b2c'],
  'mixed.example': [site, '192.168.0.1'],
  'mapped.example': ['::ffff:127.0.0.1'],
  'scoped.example': ['fe80::1%lo'],
  'nowhere.example': [],
}

async function outcomeOf(host: unknown, port: unknown): Promise<unknown> {
  const dialled: unknown[] = []
  const resolve = async (name: string) => {
    // What no list knows is asked of the system: `127.1` and the like.
    if (!names[name]) return (await import('node:dns/promises')).lookup(name, { all: true })
    return names[name].map((address) => ({ address, family: address.includes(':') ? 6 : 4 }))
  }
  const dial = (options: TcpNetConnectOpts) => {
    const answer = (_: unknown, addresses: { address: string }[]) =>
      dialled.push(...addresses.map((one) => one.address))
    ;(options.lookup as unknown as (host: unknown, options: object, done: typeof answer) => void)(host, {}, answer)
    return new Socket(options)
  }
  const { signal } = new AbortController()
  const outcome = await dialPublicDestination(host, port, { signal, resolve, dial }).then(
    () => dialled,
    (error: NodeJS.ErrnoException) => error.code,
  )
  // The signal is that of a route, which outlives thousands of sockets.
  expect(getEventListeners(signal, 'abort')).toEqual([])
  return outcome
}

test('only web servers on the internet are ever dialled, at the very addresses that were checked', async () => {
  expect(await outcomeOf('site.example', 443)).toEqual(names['site.example'])
  expect(await outcomeOf(site, 80)).toEqual([site])
  const hosts = [
    ...['localhost', '127.0.0.1', '127.1', '0x7f.1', '2130706433', '0', '10.0.0.1', '100.64.0.1', '169.254.169.254'],
    ...['172.31.0.1', '192.168.1.1', '192.0.0.8', '198.19.255.255', '224.0.0.1', '255.255.255.255'],
    ...['::1', '::', 'fe80::1', 'fc00::1', '::ffff:8.8.8.8', '64:ff9b::a00:1', '2001:db8::1', '2002::1', '3fff::1'],
    ...[
      'mixed.example',
      'mapped.example',
      'scoped.example',
      'nowhere.example',
      'a/b',
      'a b',
      'a@b',
      '',
      null,
      'a'.repeat(254),
    ],
    ...own,
  ]
  for (const host of hosts) expect(await outcomeOf(host, 443), String(host)).toBe(blockedDestination)
  for (const port of [22, 8080, 0, '443', undefined]) {
    expect(await outcomeOf(site, port), String(port)).toBe(blockedDestination)
  }
})
