import { isLoopbackHost, parseWebAddress } from '#shared/web-address.ts'

/** Where an inference connection asks. `offline`: a model on this computer, which needs no key. */
export interface InferenceEndpoint {
  readonly mode: 'offline' | 'direct'
  readonly address: string
}

export const grokAddress = 'https://api.x.ai/v1'

/** Null for what is no address of a server. */
export function readEndpoint(typed: string): InferenceEndpoint | null {
  const url = parseWebAddress(typed.trim())
  if (!url) return null
  const isHere = isLoopbackHost(url.hostname)
  // The name may lead elsewhere on a computer that was set up so.
  if (url.hostname === 'localhost') url.hostname = '127.0.0.1'
  return { mode: isHere ? 'offline' : 'direct', address: url.href }
}
