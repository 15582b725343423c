import type { Readable, Writable } from 'node:stream'
import { createEvent } from '../event.ts'
import type { MessageLink } from './connection.ts'

/** Messages end with a zero byte. */
export function pipeLink(output: Writable, input: Readable): MessageLink {
  const message = createEvent<string>()
  const closed = createEvent()
  let unfinished: Buffer[] = []

  input.on('data', (chunk: Buffer) => {
    let start = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end)
      const text = unfinished.length === 0 ? last.toString() : Buffer.concat([...unfinished, last]).toString()
      unfinished = []
      start = end + 1
      message.raise(text)
    }
    if (start < chunk.length) unfinished.push(chunk.subarray(start))
  })
  input.on('close', () => closed.raise())
  // Either end may break when the browser is killed; the closed input reports it.
  input.on('error', () => undefined)
  output.on('error', () => undefined)

  return {
    send: (text) => void output.write(`${text}\0`),
    close() {
      output.end()
      input.destroy()
    },
    onMessage: message.subscribe,
    onClosed: closed.subscribe,
  }
}
