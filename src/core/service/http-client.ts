import type { Dispatcher } from 'undici'
import type { FailureKind } from '#bridge/wire.ts'
import { lazily } from '#shared/lazily.ts'
import { ignoreFailure } from '../ignore-failure.ts'
import type { Fetch } from './platform-fetch.ts'
import type { FindProxy } from './proxies.ts'

export interface HttpClient {
  /** The platform's HTTP client without any header of ours. */
  readonly fetch: Fetch
  /** What was cut silently would be used again otherwise. Running requests go on. */
  dropIdleConnections(): void
}

/** Nobody answered, or the answer broke off. */
class ConnectionFailure extends Error {
  override readonly name = 'ConnectionFailure'
  readonly kind: FailureKind = 'network'
}

/** An aborted request fails with what it was aborted for, everything else for its connection. */
function failureOf(cause: unknown, signal: AbortSignal | null | undefined): unknown {
  return signal?.aborted ? signal.reason : new ConnectionFailure('The connection failed', { cause })
}

/** The same answer, whose body too says what it failed for. */
function withSpeakingBody(answer: Response, signal: AbortSignal | null | undefined): Response {
  const { body: source, status, statusText, headers } = answer
  if (!source) return answer
  // Taken from the answer, and not before it is needed: the library frees the connection of one that nobody holds or reads.
  let reader: ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>> | null = null
  const body = new ReadableStream<Uint8Array<ArrayBuffer>>(
    {
      async pull(controller) {
        try {
          reader ??= answer.body!.getReader()
          const { done, value } = await reader.read()
          if (done) controller.close()
          else controller.enqueue(value)
        } catch (error) {
          throw failureOf(error, signal)
        }
      },
      cancel: (reason) => (reader ?? source).cancel(reason),
    },
    { highWaterMark: 0 },
  )
  return new Response(body, { status, statusText, headers })
}

/** A company may open what passes, under a certificate that only the system knows. Reading these takes long. */
const trustSystem = lazily(async () => {
  const { getCACertificates, setDefaultCACertificates } = await import('node:tls')
  setDefaultCACertificates([...getCACertificates('default'), ...getCACertificates('system')])
})

const untrustedCodes = [
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
]
/** Nothing of the request was sent then. */
const isUntrusted = (error: unknown): boolean =>
  error instanceof Error && untrustedCodes.includes((error.cause as NodeJS.ErrnoException | undefined)?.code ?? '')

export function createHttpClient(findProxy: FindProxy = async () => null): HttpClient {
  // Large: it comes while the browser starts, since the page would have to wait if it came with the first request.
  const library = import('undici')
  /** By the proxy that they go through. */
  const connections = new Map<string, Dispatcher>()

  async function connectionsTo(address: URL): Promise<Dispatcher> {
    const proxy = await findProxy(address)
    const { Agent, EnvHttpProxyAgent } = await library
    const key = proxy ? `${proxy.address} ${proxy.exceptions}` : ''
    if (proxy) await trustSystem()
    const known = connections.get(key)
    if (known) return known
    // An event stream may be silent for as long as nothing happens.
    const options = { bodyTimeout: 0 }
    const opened = proxy
      ? new EnvHttpProxyAgent({
          ...options,
          httpProxy: proxy.address,
          httpsProxy: proxy.address,
          noProxy: proxy.exceptions,
        })
      : new Agent(options)
    connections.set(key, opened)
    return opened
  }

  return {
    async fetch(address, init) {
      const { fetch } = await library
      const send = async () => fetch(address, { ...init, dispatcher: await connectionsTo(new URL(address)) } as object)
      try {
        const answer = await send().catch(async (error: unknown) => {
          if (!isUntrusted(error)) throw error
          await trustSystem()
          return send()
        })
        return withSpeakingBody(answer as unknown as Response, init?.signal)
      } catch (error) {
        throw failureOf(error, init?.signal)
      }
    },
    dropIdleConnections() {
      for (const opened of connections.values()) ignoreFailure(opened.close())
      connections.clear()
    },
  }
}
