import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'

const digestPattern = /^[0-9a-f]{64}$/

export const isDigest = (value: unknown): value is string => typeof value === 'string' && digestPattern.test(value)

/** SHA-256 in lower-case hexadecimal. */
export const digestOf = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex')

export async function fileDigest(path: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}
