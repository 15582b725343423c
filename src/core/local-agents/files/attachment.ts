import { constants } from 'node:fs'
import { mkdtemp, open, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { LocalFilePreview } from '#bridge/local-agents.ts'
import { hasAtMostBytes, isBlank, isObject } from '#shared/checks.ts'
import { previewImageType } from '#shared/local-agents/preview-type.ts'

const largestFile = 16 * 1024 * 1024
// oxlint-disable-next-line no-control-regex
const forbiddenInNames = /[<>:"/\\|?*\x00-\x1f\x7f]|[ .]$/
/** Windows takes these for devices, whatever comes after a point. */
const deviceNames = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[1-9¹²³])(?:\.|$)/i

function checkName(name: unknown): string {
  const isUsable =
    typeof name === 'string' &&
    !isBlank(name) &&
    hasAtMostBytes(name, 240) &&
    !forbiddenInNames.test(name) &&
    !deviceNames.test(name)
  if (!isUsable) throw new Error('Choose a file with a valid name')
  return name
}

/** Puts a file that the page holds where `take` can copy it, and removes it again. */
export async function withImportedFile<T>(file: unknown, take: (path: string) => Promise<T>): Promise<T> {
  const { name, bytes } = isObject(file) ? file : {}
  const safeName = checkName(name)
  if (!(bytes instanceof Uint8Array) || bytes.length > largestFile) {
    throw new Error('Choose a file no larger than 16 MB')
  }
  const folder = await mkdtemp(join(tmpdir(), 'quillmar-attachment-'))
  try {
    const path = join(folder, safeName)
    await writeFile(path, bytes, { flag: 'wx', mode: 0o600 })
    return await take(path)
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined)
  }
}

function isAvif(data: Buffer): boolean {
  if (data.length < 16 || data.toString('latin1', 4, 8) !== 'ftyp') return false
  const end = Math.min(data.readUInt32BE(0), data.length)
  if (end < 16) return false
  const brandAt = (place: number) => data.toString('latin1', place, place + 4)
  const brands = [brandAt(8)]
  for (let place = 16; place + 4 <= end; place += 4) brands.push(brandAt(place))
  return brands.some((brand) => brand === 'avif' || brand === 'avis')
}

/** Whether a file begins as one of its type does. */
export function matchesImageSignature(data: Buffer, type: string): boolean {
  const begins = (bytes: string) => data.toString('latin1', 0, bytes.length) === bytes
  switch (type) {
    case 'image/png':
      return begins('\x89PNG\r\n\x1a\n')
    case 'image/jpeg':
      return begins('\xff\xd8\xff')
    case 'image/gif':
      return begins('GIF87a') || begins('GIF89a')
    case 'image/webp':
      return begins('RIFF') && data.toString('latin1', 8, 12) === 'WEBP'
    case 'image/avif':
      return isAvif(data)
    default:
      return false
  }
}

/** The picture in a file of the host, as long as it is one. */
export async function readAttachmentPreview({ path, name }: { path: string; name: string }): Promise<LocalFilePreview> {
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)
  const file = await open(path, flags).catch(() => null)
  try {
    const found = await file?.stat()
    const mimeType = found?.isFile() ? previewImageType(name, found.size) : undefined
    if (file && found && mimeType) {
      const bytes = Buffer.alloc(found.size + 1)
      const { bytesRead } = await file.read(bytes, 0, bytes.length, 0)
      const content = bytes.subarray(0, bytesRead)
      if (bytesRead === found.size && matchesImageSignature(content, mimeType)) {
        return { mimeType, bytes: new Uint8Array(content) }
      }
    }
  } finally {
    await file?.close()
  }
  throw new Error('This attachment is unavailable for preview')
}
