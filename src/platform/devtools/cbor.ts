/**
 * The browser's own form of CBOR: lists and records stand in envelopes that tell their length, text beyond ASCII comes
 * in UTF-16, and bytes need no base64.
 */

const envelope = 0xd8
const envelopeHead = [envelope, 0x18, 0x5a] as const
/** Before the content: the mark of an envelope and its length. */
export const headLength = 7

const listStart = 0x9f
const recordStart = 0xbf
const end = 0xff
const bytesMark = 0xd6

export interface MessageWriter {
  write(message: object): Buffer
}

/** Enough for most messages. */
const usualRoom = 64 * 1024

export function createMessageWriter(): MessageWriter {
  let buffer = Buffer.allocUnsafe(usualRoom)
  let position = 0

  const reserve = (length: number) => {
    if (position + length <= buffer.length) return
    // A file is followed by little more, for which it must not be copied again.
    const larger = Buffer.allocUnsafe(Math.max(buffer.length * 2, position + length + 1024))
    buffer.copy(larger, 0, 0, position)
    buffer = larger
  }
  const byte = (value: number) => {
    reserve(1)
    buffer[position++] = value
  }
  const withLength = (kind: number, length: number) => {
    reserve(5)
    buffer[position] = kind
    buffer.writeUInt32BE(length, position + 1)
    position += 5
  }

  const text = (value: string) => {
    reserve(5 + value.length * 3)
    const length = buffer.write(value, position + 5)
    withLength(0x7a, length)
    position += length
  }
  const bytes = (value: Uint8Array) => {
    byte(bytesMark)
    withLength(0x5a, value.byteLength)
    reserve(value.byteLength)
    buffer.set(value, position)
    position += value.byteLength
  }
  const number = (value: number) => {
    if (value === (value | 0)) return value < 0 ? withLength(0x3a, -1 - value) : withLength(0x1a, value)
    reserve(9)
    buffer[position] = 0xfb
    buffer.writeDoubleBE(value, position + 1)
    position += 9
  }
  const members = (value: object) => {
    reserve(headLength)
    buffer.set(envelopeHead, position)
    position += headLength
    const start = position
    if (Array.isArray(value)) {
      byte(listStart)
      value.forEach(any)
    } else {
      byte(recordStart)
      for (const [key, member] of Object.entries(value)) {
        if (member === undefined) continue
        text(key)
        any(member)
      }
    }
    byte(end)
    buffer.writeUInt32BE(position - start, start - 4)
  }
  const any = (value: unknown): void => {
    if (typeof value === 'string') text(value)
    else if (typeof value === 'number') number(value)
    else if (typeof value === 'boolean') byte(value ? 0xf5 : 0xf4)
    else if (value instanceof Uint8Array) bytes(value)
    else if (value === null || value === undefined) byte(0xf6)
    else if (typeof value === 'object') members(value)
    else throw new TypeError(`The browser takes no ${typeof value}`)
  }

  return {
    write(message) {
      position = 0
      members(message)
      const written = buffer.subarray(0, position)
      if (buffer.length === usualRoom) return Buffer.from(written)
      // A large one keeps its room, and the next begins with a new one.
      buffer = Buffer.allocUnsafe(usualRoom)
      return written
    },
  }
}

export function readMessage(message: Buffer): unknown {
  let position = 0

  const length = (detail: number): number => {
    if (detail < 24) return detail
    const size = 1 << (detail - 24)
    position += size
    return size === 8 ? Number(message.readBigUInt64BE(position - 8)) : message.readUIntBE(position - size, size)
  }
  const take = (count: number) => message.subarray(position, (position += count))
  const isEnd = () => message[position] === end && ++position > 0

  const any = (): unknown => {
    const start = message[position++]!
    const detail = start & 0x1f
    switch (start) {
      case envelope:
        position += headLength - 1
        return any()
      case recordStart: {
        const record: Record<string, unknown> = {}
        while (!isEnd()) {
          const key = any() as string
          record[key] = any()
        }
        return record
      }
      case listStart: {
        const list: unknown[] = []
        while (!isEnd()) list.push(any())
        return list
      }
      case bytesMark:
        return take(length(message[position++]! & 0x1f)).toString('base64')
      case 0xf4:
        return false
      case 0xf5:
        return true
      case 0xf6:
        return null
      case 0xfb:
        return take(8).readDoubleBE()
    }
    switch (start >> 5) {
      case 0:
        return length(detail)
      case 1:
        return -1 - length(detail)
      case 2:
        return take(length(detail)).toString('utf16le')
      case 3:
        return take(length(detail)).toString()
    }
    throw new Error(`The browser sent something unknown (${start})`)
  }
  return any()
}
