import { hasAtMostBytes, type JsonObject } from '../checks.ts'

/** Whether the compact JSON of a received record takes at most `maxBytes` in UTF-8. */
export function fitsJsonSize(value: JsonObject, maxBytes: number): boolean {
  if (isSurelySmall(value, maxBytes)) return true
  try {
    return hasAtMostBytes(JSON.stringify(value), maxBytes)
  } catch {
    // Parsing accepts deeper nesting than writing does.
    return false
  }
}

/** Spares most parts of a long conversation from being written only to be measured. */
function isSurelySmall(value: JsonObject, maxBytes: number): boolean {
  let mostBytes = 2
  for (const member in value) {
    const held = value[member]
    if (typeof held !== 'string') return false
    // An escaped character takes up to six bytes; quotes, colon and comma take the other six.
    mostBytes += (member.length + held.length + 1) * 6
  }
  return mostBytes <= maxBytes
}

/** Icon addresses may be data-sized, so they do not count toward the limit of the record that carries them. */
export function fitsJsonSizeWithoutIcon(value: JsonObject, maxBytes: number): boolean {
  if (!Object.hasOwn(value, 'source_icon_url')) return fitsJsonSize(value, maxBytes)
  const { source_icon_url: _, ...counted } = value
  return fitsJsonSize(counted, maxBytes)
}
