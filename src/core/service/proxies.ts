import type { Network } from '#platform/contract.ts'
import { isLoopbackHost } from '#shared/web-address.ts'

export interface Proxy {
  readonly address: string
  /** Hosts that are reached without it, as the environment variable `no_proxy` lists them. */
  readonly exceptions: string
}

/** Null for the direct way. */
export type FindProxy = (address: URL) => Promise<Proxy | null>

const askAgainMs = 60_000

/** People leave the scheme out; the last one stands for a proxy that also looks up names, as all of ours do. */
function readProxyAddress(text: string): string | null {
  const address = /^\w+:\/\//.test(text) ? text.replace(/^socks5h:/i, 'socks5:') : `http://${text}`
  return URL.parse(address)?.href ?? null
}

function proxyFromEnvironment({ protocol }: URL, environment: NodeJS.ProcessEnv): Proxy | null {
  const named = (name: string) => environment[name] || environment[name.toUpperCase()] || ''
  const text = named(protocol === 'https:' ? 'https_proxy' : 'http_proxy') || named('all_proxy')
  const address = text && readProxyAddress(text)
  return address ? { address, exceptions: named('no_proxy') } : null
}

/** What the environment says comes first, then the desktop's own setting. This machine itself is always reached directly. */
export function createProxyFinder(environment: NodeJS.ProcessEnv, network: Network): FindProxy {
  const answers = new Map<string, { proxy: Promise<Proxy | null>; askedAt: number }>()
  network.onChanged(() => answers.clear())

  const ask = async (origin: string): Promise<Proxy | null> => {
    const text = await network.proxyFor(origin).catch(() => null)
    const address = text && readProxyAddress(text)
    return address ? { address, exceptions: '' } : null
  }

  function proxyFromDesktop(origin: string): Promise<Proxy | null> {
    const known = answers.get(origin)
    if (!known) {
      const proxy = ask(origin)
      answers.set(origin, { proxy, askedAt: performance.now() })
      return proxy
    }
    if (performance.now() - known.askedAt > askAgainMs) {
      known.askedAt = performance.now()
      // Nobody waits for a setting that hardly ever changes.
      void ask(origin).then((proxy) => (known.proxy = Promise.resolve(proxy)))
    }
    return known.proxy
  }

  return async (address) => {
    if (isLoopbackHost(address.hostname)) return null
    return proxyFromEnvironment(address, environment) ?? proxyFromDesktop(address.origin)
  }
}

/** For a program that asks at its start only. It follows no changes, which would cost something all day. */
export const createProxyLookup = (environment: NodeJS.ProcessEnv, network: Network): FindProxy =>
  createProxyFinder(environment, { ...network, onChanged: () => () => undefined })
