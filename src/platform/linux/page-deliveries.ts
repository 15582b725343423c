import type { Delivery } from './page-scripts/connect-page.ts'
import type { PackedMessage } from './page-scripts/message-packing.ts'

/** What waits for the page to fetch it in pieces, each piece once. */
export interface PageDeliveries {
  add(id: number | null, message: PackedMessage): Delivery
  /** A piece, by the path and the query of its address; null when there is none. */
  take(path: string, query: string): Uint8Array | null
  clear(): void
}

export const deliveryPath = '/~/'

export function createPageDeliveries(): PageDeliveries {
  const waiting = new Map<string, { readonly bytes: Buffer; left: number }>()
  let last = 0
  return {
    add(id, { text, parts }) {
      const textBytes = Buffer.from(text)
      const bytes = Buffer.concat([textBytes, ...parts])
      const address = `${deliveryPath}${++last}`
      waiting.set(address, { bytes, left: bytes.byteLength })
      return { id, address, length: bytes.byteLength, textLength: textBytes.byteLength }
    },
    take(path, query) {
      const delivery = waiting.get(path)
      const range = /^\?(\d+)-(\d+)$/.exec(query)
      if (!delivery || !range) return null
      const piece = delivery.bytes.subarray(Number(range[1]), Number(range[2]))
      delivery.left -= piece.byteLength
      if (delivery.left <= 0) waiting.delete(path)
      return piece
    },
    clear: () => waiting.clear(),
  }
}
