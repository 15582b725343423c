import { timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, Server } from 'node:http'

/* Parts of the small HTTP servers through which programs of ours speak to each other on this computer. */

/** Takes the same time for every wrong key of the right length. */
export function hasBearer({ headers }: IncomingMessage, key: string): boolean {
  const given = Buffer.from(headers.authorization ?? '')
  const expected = Buffer.from(`Bearer ${key}`)
  return given.length === expected.length && timingSafeEqual(given, expected)
}

/** The whole body, or null as soon as it is larger than allowed. */
export async function readBody(request: IncomingMessage, maxBytes: number): Promise<Buffer | null> {
  const chunks: Buffer[] = []
  let size = 0
  // Leaving the loop would cut the line before the refusal is written.
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > maxBytes) return null
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** Takes no more requests, gives the running ones `patienceMs`, then drops their connections. */
export async function closeServer(server: Server, patienceMs = 0): Promise<void> {
  const closed = new Promise<void>((resolve) => server.close(() => resolve()))
  const timer = setTimeout(() => server.closeAllConnections(), patienceMs)
  await closed
  clearTimeout(timer)
}
