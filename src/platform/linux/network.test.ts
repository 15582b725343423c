import { createClient, defineInterface } from 'dbus-native'
import { afterAll, expect, test, vi } from 'vitest'
import { createNetwork } from './network.ts'
import { startPrivateBus } from './testing/private-bus.ts'

afterAll(() => void vi.unstubAllEnvs())

test('asks the desktop for the proxy of an address', async () => {
  const bus = await startPrivateBus()
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus.address)
  const { proxyFor } = createNetwork()
  await expect(proxyFor('https://a.example')).rejects.toThrow()

  const client = createClient({ busAddress: bus.address })
  const resolver = defineInterface({
    name: 'org.freedesktop.portal.ProxyResolver',
    methods: {
      Lookup: {
        in: { uri: 's' },
        out: { proxies: 'as' },
        handler: ({ uri }: { uri: string }) =>
          uri === 'https://a.example' ? ['http://proxy.example:3128', 'direct://'] : ['direct://'],
      },
    },
  })
  await client.export('/org/freedesktop/portal/desktop', resolver)
  await client.ownName('org.freedesktop.portal.Desktop', 4)
  expect(await proxyFor('https://a.example')).toBe('http://proxy.example:3128')
  expect(await proxyFor('https://b.example')).toBeNull()
  client.connection.stream.destroy()
  await bus.stop()
})
