import type { Faults } from './faults.ts'
import type { Conversation } from './workspace.ts'

const encoder = new TextEncoder()
const heartbeatMs = 10_000
const pieceGapMs = 4
const headers = { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache' }

interface Connection {
  readonly signal: AbortSignal
  /** Ends it without a word. */
  cut(): void
}

interface Listener {
  send(text: string): void
  end(how: 'end' | 'cut'): void
  /** The client is gone. */
  leave(): void
}

/** Cuts the bytes inside of characters, at most a few times. */
function splitCharacters(bytes: Uint8Array): Uint8Array[] {
  const cuts = [...bytes.keys()].filter((at) => (bytes[at]! & 0xc0) === 0x80).slice(0, 4)
  return [0, ...cuts].map((start, index) => bytes.subarray(start, cuts[index]))
}

function createListener(
  controller: ReadableStreamDefaultController<Uint8Array>,
  faults: Faults,
  cut: () => void,
  ended: () => void,
): Listener {
  let isOpen = true
  // Pieces that must travel alone wait here; sent at once they would arrive as one.
  const waiting: Uint8Array[] = []
  const sendNext = () => {
    if (!isOpen) return
    controller.enqueue(waiting.shift()!)
    if (waiting.length > 0) setTimeout(sendNext, pieceGapMs)
  }
  return {
    send(text) {
      if (!isOpen || faults.current.streams === 'silent') return
      const bytes = encoder.encode(text)
      const pieces = faults.current.streams === 'split' ? splitCharacters(bytes) : [bytes]
      const isIdle = waiting.length === 0
      waiting.push(...pieces)
      if (isIdle) sendNext()
    },
    end(how) {
      if (!isOpen) return
      ended()
      if (how === 'cut') return cut()
      for (const piece of waiting) controller.enqueue(piece)
      controller.close()
    },
    leave: () => void (isOpen = false),
  }
}

/** Live event streams, one set of listeners for each conversation. */
export interface Streams {
  open(conversation: Conversation, connection: Connection, first: () => [kind: string, data: object][]): Response
  /** A stream that ends at once with this error. */
  refuse(conversation: Conversation, error: object): Response
  publish(conversation: Conversation, kind: string, data: object): void
  end(conversation: Conversation): void
  cutAll(): void
}

export function createStreams(faults: Faults): Streams {
  const listeners = new Map<Conversation, Set<Listener>>()
  const frame = (conversation: Conversation, kind: string, data: object) =>
    `event: ${kind}\ndata: ${JSON.stringify(faults.change('event', kind, { conversation_id: conversation.id, ...data }))}\n\n`
  const cutAll = () => {
    for (const set of listeners.values()) for (const listener of set) listener.end('cut')
  }
  faults.onChange(() => {
    if (faults.current.unreachable) cutAll()
  })

  return {
    open(conversation, connection, first) {
      const set = listeners.get(conversation) ?? new Set()
      listeners.set(conversation, set)
      let leave = () => {}
      const body = new ReadableStream<Uint8Array>({
        start(controller) {
          const listener = createListener(controller, faults, connection.cut, () => leave())
          const heartbeat = setInterval(() => listener.send(frame(conversation, 'heartbeat', {})), heartbeatMs)
          leave = () => {
            clearInterval(heartbeat)
            set.delete(listener)
            listener.leave()
          }
          connection.signal.addEventListener('abort', leave, { once: true })
          set.add(listener)
          for (const [kind, data] of first()) listener.send(frame(conversation, kind, data))
        },
        cancel: () => leave(),
      })
      return new Response(body, { headers })
    },
    refuse: (conversation, error) => new Response(frame(conversation, 'error', error), { headers }),
    publish(conversation, kind, data) {
      const text = frame(conversation, kind, data)
      for (const listener of listeners.get(conversation) ?? []) listener.send(text)
      const left = faults.current.cutStreamsAfter
      if (kind !== 'delta' || left === null) return
      faults.set({ cutStreamsAfter: left > 1 ? left - 1 : null })
      if (left === 1) cutAll()
    },
    end(conversation) {
      for (const listener of listeners.get(conversation) ?? []) listener.end('end')
    },
    cutAll,
  }
}
