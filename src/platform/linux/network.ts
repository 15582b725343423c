import type { Network } from '../contract.ts'
import { createEvent } from '../event.ts'
import { connectSessionBus } from './bus.ts'

const proxyResolver = {
  service: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.ProxyResolver',
}

/** The desktops keep this setting in different places. The portal knows them, scripts for proxies included. */
async function askDesktop(address: string): Promise<string | null> {
  const bus = await connectSessionBus()
  try {
    const [first = 'direct://'] = await bus.call<string[]>(proxyResolver, 'Lookup', 's', [address])
    return first === 'direct://' ? null : first
  } finally {
    bus.close()
  }
}

const checkMs = 5000
/** Addresses that belong to nobody. */
const faraway = [
  ['udp4', '192.0.2.1'],
  ['udp6', '2001:db8::1'],
] as const

/** This machine's own addresses on its ways out. Connecting a datagram socket finds the way, but sends nothing. */
async function findWaysOut(): Promise<string> {
  const { createSocket } = await import('node:dgram')
  const addresses = faraway.map(
    ([type, target]) =>
      new Promise<string>((resolve) => {
        const socket = createSocket(type)
        const end = (address: string) => {
          socket.close()
          resolve(address)
        }
        socket.once('error', () => end(''))
        socket.connect(9, target, () => end(socket.address().address))
      }),
  )
  return (await Promise.all(addresses)).join()
}

export function createNetwork(): Network {
  const changed = createEvent()
  let isWatching = false

  function watch(): void {
    let known: string | null = null
    setInterval(async () => {
      const before = known
      known = await findWaysOut()
      if (before !== null && before !== known) changed.raise()
    }, checkMs).unref()
  }

  return {
    proxyFor: askDesktop,
    onChanged(listener) {
      if (!isWatching) watch()
      isWatching = true
      return changed.subscribe(listener)
    },
  }
}
