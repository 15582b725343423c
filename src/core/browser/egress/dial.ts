import type { LookupAddress } from 'node:dns'
import { lookup } from 'node:dns/promises'
import { connect, isIP, type Socket, type TcpNetConnectOpts } from 'node:net'
import { isOwnNetwork, isPublicAddress } from './public-address.ts'

export const blockedDestination = 'EGRESS_DESTINATION_BLOCKED'

interface DialOptions {
  readonly signal: AbortSignal
  /** All addresses of a name, in the order in which they should be tried. */
  readonly resolve?: (host: string) => Promise<readonly LookupAddress[]>
  readonly dial?: (options: TcpNetConnectOpts) => Socket
}

export type Dial = (host: unknown, port: unknown, options: { readonly signal: AbortSignal }) => Promise<Socket>

const hostPattern = /^[A-Za-z0-9.:-]{1,253}$/

const blocked = (message: string) => Object.assign(new Error(message), { code: blockedDestination })

/** Answers a socket that is still connecting, and only to a web server on the internet. */
export async function dialPublicDestination(host: unknown, port: unknown, options: DialOptions): Promise<Socket> {
  const { signal, resolve = (name) => lookup(name, { all: true }), dial = connect } = options
  if (typeof host !== 'string' || !hostPattern.test(host) || (port !== 80 && port !== 443))
    throw blocked('Destination is unavailable')
  signal.throwIfAborted()
  const family = isIP(host)
  const addresses = family === 0 ? await resolve(host) : [{ address: host, family }]
  if (addresses.length === 0 || !addresses.every(({ address }) => isPublicAddress(address) && !isOwnNetwork(address))) {
    throw blocked('Private destinations are blocked')
  }
  signal.throwIfAborted()
  // Not the signal too: a socket holds on to it after its end, and a route lives for days.
  return dial({
    ...{ host, port, noDelay: true },
    // The site may have more to say when the browser has said everything, and the other way round.
    allowHalfOpen: true,
    autoSelectFamily: true,
    // Never asked a second time: the answer could be another one.
    lookup: (_host, _options, answer) => answer(null, [...addresses]),
  })
}
