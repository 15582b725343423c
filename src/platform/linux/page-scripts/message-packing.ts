/**
 * Both ends of the page's bridge use these. They are also handed to the page as text, so each may use nothing outside
 * its own body.
 */

export interface PackedMessage {
  readonly text: string
  /** The byte arrays that were taken out of the text, in their order. */
  readonly parts: readonly Uint8Array[]
}

export function packMessage(message: unknown): PackedMessage {
  const parts: Uint8Array[] = []
  const places: [path: string[], length: number][] = []
  const path: string[] = []

  const withoutBytes = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value
    if (value instanceof Uint8Array) {
      parts.push(value)
      places.push([[...path], value.byteLength])
      return null
    }
    const record = value as Record<string, unknown>
    let copy = record
    for (const key of Object.keys(record)) {
      path.push(key)
      const member = withoutBytes(record[key])
      path.pop()
      if (member === record[key]) continue
      if (copy === record) copy = (Array.isArray(record) ? [...record] : { ...record }) as Record<string, unknown>
      copy[key] = member
    }
    return copy
  }

  const stripped = withoutBytes(message)
  return { text: JSON.stringify(places.length > 0 ? [stripped, places] : [stripped]), parts }
}

export function unpackMessage(text: string, bytes?: Uint8Array): unknown {
  const [message, places = []] = JSON.parse(text) as [unknown, [path: string[], length: number][]?]
  let start = 0
  for (const [path, length] of places) {
    const last = path.at(-1)
    let holder = message as Record<string, unknown>
    for (const key of path.slice(0, -1)) {
      if (!Object.hasOwn(holder, key)) throw new Error('Malformed message')
      holder = holder[key] as Record<string, unknown>
    }
    if (last === undefined || !Object.hasOwn(holder, last) || !bytes) throw new Error('Malformed message')
    holder[last] = bytes.slice(start, start + length)
    start += length
  }
  return message
}
