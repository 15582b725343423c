import { parseProviderEvent } from '../provider.ts'

export interface TranscriptionSocket {
  append(frame: Int16Array<ArrayBuffer>): void
  /** All frames are there; the transcript follows. */
  finish(): void
  cancel(): void
}

const shortestInput = 2400
const longestInput = 1_440_000
const mostWaitingBytes = 1_000_000

const texts = {
  limit: 'Voice input reached its limit. Try a shorter message.',
  invalid: 'The transcription service returned an invalid response. Try again.',
  failed: 'Speech could not be transcribed. Try holding the microphone again.',
  unreachable: 'Could not connect to voice transcription. Try again.',
  closed: 'Voice transcription disconnected. Try again.',
}

/** Streams frames to the provider while the person speaks. Ends with one transcript or one error. */
export function transcribeOver(
  socket: WebSocket,
  onTranscript: (text: string) => void,
  onError: (text: string) => void,
): TranscriptionSocket {
  const waiting: object[] = []
  let samples = 0
  let isReady = false
  let isOver = false
  let itemId: unknown = null

  function end(): boolean {
    const wasOver = isOver
    isOver = true
    socket.close()
    return !wasOver
  }
  const fail = (text: string) => {
    if (end()) onError(text)
  }
  const succeed = (text: string) => {
    if (end()) onTranscript(text)
  }

  function send(event: object): void {
    if (!isReady) waiting.push(event)
    else if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(event))
  }

  function receive(event: Record<string, unknown>): void {
    switch (event.type) {
      case 'session.created':
      case 'transcription_session.created':
        isReady = true
        return waiting.splice(0).forEach(send)
      case 'input_audio_buffer.committed':
        itemId = event.item_id
        return
      case 'conversation.item.input_audio_transcription.completed':
        if (event.item_id === itemId) succeed(typeof event.transcript === 'string' ? event.transcript.trim() : '')
        return
      case 'conversation.item.input_audio_transcription.failed':
        if (event.item_id === itemId) fail(texts.failed)
        return
      case 'error':
        fail(texts.failed)
    }
  }

  socket.onmessage = ({ data }) => {
    const event = parseProviderEvent(data)
    if (event) receive(event)
    else fail(texts.invalid)
  }
  socket.onerror = () => fail(texts.unreachable)
  socket.onclose = () => fail(texts.closed)

  return {
    append(frame) {
      if (isOver) return
      samples += frame.length
      if (samples > longestInput || socket.bufferedAmount > mostWaitingBytes) return fail(texts.limit)
      send({ type: 'input_audio_buffer.append', audio: new Uint8Array(frame.buffer).toBase64() })
    },
    finish() {
      if (samples < shortestInput) succeed('')
      else send({ type: 'input_audio_buffer.commit' })
    },
    cancel: () => void end(),
  }
}
