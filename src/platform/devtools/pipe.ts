import type { Readable, Writable } from 'node:stream'
import { createEvent } from '../event.ts'
import { createMessageWriter, headLength, readMessage } from './cbor.ts'
import type { MessageLink } from './connection.ts'

/** For a browser started with `--remote-debugging-pipe=cbor`, which takes large files in half the time of text. */
export function pipeLink(output: Writable, input: Readable): MessageLink {
  const message = createEvent<unknown>()
  const closed = createEvent()
  const writer = createMessageWriter()
  const waiting: Buffer[] = []
  let unfinished: Buffer[] = []
  let arrived = 0

  input.on('data', (chunk: Buffer) => {
    unfinished.push(chunk)
    arrived += chunk.length
    for (;;) {
      if (arrived < headLength) return
      if (unfinished[0]!.length < headLength) unfinished = [Buffer.concat(unfinished)]
      const end = headLength + unfinished[0]!.readUInt32BE(headLength - 4)
      if (arrived < end) return
      const whole = unfinished.length === 1 ? unfinished[0]! : Buffer.concat(unfinished)
      arrived -= end
      unfinished = arrived > 0 ? [whole.subarray(end)] : []
      message.raise(readMessage(whole.subarray(0, end)))
    }
  })
  const sendWaiting = () => {
    while (waiting.length > 0 && !output.writableNeedDrain) output.write(waiting.shift())
  }
  output.on('drain', sendWaiting)
  input.on('close', () => closed.raise())
  // Either end may break when the browser is killed; the closed input reports it.
  input.on('error', () => undefined)
  output.on('error', () => undefined)

  return {
    send(sent, canWait) {
      const bytes = writer.write(sent)
      if (!canWait) return void output.write(bytes)
      waiting.push(bytes)
      sendWaiting()
    },
    close() {
      output.end()
      input.destroy()
    },
    onMessage: message.subscribe,
    onClosed: closed.subscribe,
  }
}
