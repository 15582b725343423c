/// <reference lib="dom" />
/// <reference lib="es2026.typedarrays" />
import type { packMessage, unpackMessage } from './message-packing.ts'

interface Transport {
  call(operation: string, args: readonly unknown[]): Promise<unknown>
  on(event: string, listener: (payload: unknown) => void): () => void
}

export interface PageConnection {
  readonly pageOrigin: string
  readonly binding: string
  readonly receiver: string
  readonly pieceSize: number
  readonly fetchedPieceSize: number
}

export interface PageEvent {
  readonly event: string
  readonly payload: unknown
}

/** From the core to the page: an answer, or events. */
export type DownMessage =
  | { readonly id: number; readonly result: unknown }
  | { readonly id: number; readonly error: { readonly message: string; readonly kind?: string } }
  | { readonly events: readonly PageEvent[] }

/** Stands for a message that the page fetches in pieces. */
export interface Delivery {
  /** Of the call that it answers, or null for events. */
  readonly id: number | null
  readonly address: string
  readonly length: number
  readonly textLength: number
}

/**
 * Runs in every frame before the page's own code. Takes the way to the core out of the frame's reach and, in the
 * window's own page, hands it to the bridge script.
 */
export function connectPage(
  connection: PageConnection,
  pack: typeof packMessage,
  unpack: typeof unpackMessage,
  install: (transport: Transport) => void,
): void {
  const { pieceSize, fetchedPieceSize } = connection
  const scope = globalThis as unknown as Record<string, unknown>
  const post = scope[connection.binding] as (text: string) => void
  delete scope[connection.binding]
  if (window !== window.top || location.origin !== connection.pageOrigin) return

  const fetchPiece = window.fetch.bind(window)
  const waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<{ listener: (payload: unknown) => void }>>()
  let lastId = 0
  /** Settles when an event that had to be fetched has been delivered; later events wait for it. */
  let earlierEvent: Promise<void> | null = null

  const upload = async (id: number, text: string, parts: readonly Uint8Array[]) => {
    const textBytes = new TextEncoder().encode(text)
    const length = parts.reduce((sum, part) => sum + part.byteLength, textBytes.byteLength)
    const whole = new Uint8Array(length)
    let filled = 0
    for (const part of [textBytes, ...parts]) {
      whole.set(part, filled)
      filled += part.byteLength
    }
    post(JSON.stringify({ id, length, textLength: textBytes.byteLength }))
    for (let start = 0, sent = 0; start < length; start += pieceSize, sent++) {
      // Leaves room for the person's input, and for the core to take what was sent.
      if (sent > 0 && sent % 16 === 0) await new Promise((resolve) => setTimeout(resolve))
      post(`${id} ${whole.subarray(start, start + pieceSize).toBase64()}`)
    }
  }

  const download = async ({ address, length, textLength }: Delivery) => {
    const whole = new Uint8Array(length)
    let next = 0
    const fetchRest = async () => {
      while (next < length) {
        const start = next
        next += fetchedPieceSize
        const response = await fetchPiece(`${address}?${start}-${Math.min(start + fetchedPieceSize, length)}`)
        if (!response.ok) throw new Error('The answer was lost')
        whole.set(new Uint8Array(await response.arrayBuffer()), start)
      }
    }
    await Promise.all([fetchRest(), fetchRest(), fetchRest(), fetchRest()])
    return unpack(new TextDecoder().decode(whole.subarray(0, textLength)), whole.subarray(textLength)) as DownMessage
  }

  const tell = ({ event, payload }: PageEvent) => {
    for (const { listener } of [...(listeners.get(event) ?? [])]) {
      try {
        listener(payload)
      } catch (error) {
        reportError(error)
      }
    }
  }
  const deliver = (message: DownMessage) => {
    if ('events' in message) return message.events.forEach(tell)
    const call = waiting.get(message.id)
    waiting.delete(message.id)
    if ('error' in message) {
      const { message: text, kind } = message.error
      call?.reject(Object.assign(new Error(text), kind !== undefined && { kind }))
    } else call?.resolve(message.result)
  }

  const receive = (text: string, bytes: string) => {
    const message = unpack(text, Uint8Array.fromBase64(bytes)) as DownMessage | Delivery
    if ('address' in message && message.id !== null) {
      const { id } = message
      const fail = (error: Error) => deliver({ id, error: { message: error.message, kind: 'network' } })
      download(message).then(deliver, fail)
    } else if ('address' in message || ('events' in message && earlierEvent)) {
      const arrived = 'address' in message ? download(message) : message
      const current: Promise<void> = Promise.all([arrived, earlierEvent])
        .then(([event]) => deliver(event))
        .catch(reportError)
        .finally(() => {
          if (earlierEvent === current) earlierEvent = null
        })
      earlierEvent = current
    } else deliver(message)
  }
  Object.defineProperty(scope, connection.receiver, { value: receive })

  install({
    call(operation, args) {
      return new Promise((resolve, reject) => {
        const id = ++lastId
        const { text, parts } = pack({ operation, args })
        waiting.set(id, { resolve, reject })
        if (parts.length === 0 && text.length <= pieceSize) post(JSON.stringify({ id, text }))
        else upload(id, text, parts).catch(reject)
      })
    },
    on(event, listener) {
      const entry = { listener }
      listeners.set(event, (listeners.get(event) ?? new Set()).add(entry))
      return () => void listeners.get(event)?.delete(entry)
    },
  })
}
