import { errorText } from '#shared/api-error.ts'
import { openTranscriptionSocket } from '../provider.ts'
import { type TranscriptionSocket, transcribeOver } from './transcription-socket.ts'
import workletAddress from './voice-worklet.ts?worker&url'

export type CaptureState = 'connecting' | 'listening' | 'transcribing'

export interface DictationOptions {
  /** A short-lived credential for the voice provider. */
  readonly createSession: (signal: AbortSignal) => Promise<{ readonly value: string }>
  readonly onState: (state: CaptureState) => void
  readonly onAudio: (frame: Int16Array) => void
  /** Empty when nothing was said. */
  readonly onTranscript: (text: string) => void
  readonly onError: (text: string) => void
}

export interface Dictation {
  /** The person has said everything. */
  finish(): void
  cancel(): void
}

/** What the transcription takes. */
const sampleRate = 24_000

const connectLimitMs = 15_000
const listenLimitMs = 60_000
const transcribeLimitMs = 15_000
/** Chromium never lets go of a processor that was still at work when its context closed. It ends within a moment. */
const processorEndMs = 1000

/** Its text is for the person. */
class VoiceInputError extends Error {}

const unknownFailure = 'Voice input failed. Try again.'

const microphoneFailures = new Map([
  ['NotAllowedError', 'Microphone access was denied. Allow microphone access and try again.'],
  ['NotFoundError', 'No microphone was found. Connect one and try again.'],
])

async function openMicrophone(): Promise<MediaStream> {
  const devices = navigator.mediaDevices as MediaDevices | undefined
  if (!devices) throw new VoiceInputError('Microphone access requires a secure connection and a supported browser.')
  try {
    return await devices.getUserMedia({ audio: { channelCount: 1, echoCancellation: true, noiseSuppression: true } })
  } catch (error) {
    const text = error instanceof DOMException && microphoneFailures.get(error.name)
    throw text ? new VoiceInputError(text, { cause: error }) : error
  }
}

export function startDictation(options: DictationOptions): Dictation {
  const { createSession, onState, onAudio, onTranscript, onError } = options
  const life = new AbortController()
  const { signal } = life
  /** Heard before the socket stood. */
  const frames: Int16Array<ArrayBuffer>[] = []
  let socket: TranscriptionSocket | null = null
  let stopCapture: (() => void) | null = null
  let isReleased = false
  let isHeard = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function end(): void {
    life.abort()
    clearTimeout(timer)
    socket?.cancel()
  }

  function fail(error: unknown): void {
    if (signal.aborted) return
    end()
    onError(error instanceof VoiceInputError ? error.message : unknownFailure)
  }

  function limit(ms: number): void {
    clearTimeout(timer)
    timer = setTimeout(() => fail(new VoiceInputError('Voice input timed out. Try holding the microphone again.')), ms)
  }

  function hear(frame: Int16Array<ArrayBuffer> | null): void {
    if (signal.aborted) return
    if (frame === null) {
      isHeard = true
      socket?.finish()
      return
    }
    onAudio(frame)
    if (socket) socket.append(frame)
    else frames.push(frame)
  }

  async function capture(): Promise<void> {
    const microphone = await openMicrophone()
    const release = () => microphone.getTracks().forEach((track) => track.stop())
    if (signal.aborted) return release()
    signal.addEventListener('abort', release)
    const context = new AudioContext({ sampleRate })
    signal.addEventListener('abort', () => setTimeout(() => void context.close(), processorEndMs))
    await context.audioWorklet.addModule(workletAddress)
    if (signal.aborted) return
    const worklet = new AudioWorkletNode(context, 'voice-capture')
    worklet.port.onmessage = ({ data }: MessageEvent<Int16Array<ArrayBuffer> | null>) => hear(data)
    const source = context.createMediaStreamSource(microphone)
    source.connect(worklet).connect(context.destination)
    signal.addEventListener('abort', () => {
      worklet.port.postMessage('stop')
      source.disconnect()
    })
    stopCapture = () => {
      worklet.port.postMessage('stop')
      release()
    }
    if (isReleased) return stopCapture()
    onState('listening')
    limit(listenLimitMs)
  }

  async function transcribe(session: ReturnType<DictationOptions['createSession']>): Promise<void> {
    const { value } = await session
    if (signal.aborted) return
    socket = transcribeOver(
      openTranscriptionSocket(value),
      (text) => {
        if (signal.aborted) return
        end()
        onTranscript(text)
      },
      (text) => fail(new VoiceInputError(text)),
    )
    for (const frame of frames.splice(0)) socket.append(frame)
    if (isHeard) socket.finish()
  }

  onState('connecting')
  limit(connectLimitMs)
  // Side by side, since both take their time.
  const session = createSession(signal).catch((error: unknown) => {
    // The service says why it refuses.
    throw new VoiceInputError(errorText(error, unknownFailure), { cause: error })
  })
  session.catch(fail)
  capture()
    .then(() => transcribe(session))
    .catch(fail)

  return {
    finish() {
      if (isReleased || signal.aborted) return
      isReleased = true
      onState('transcribing')
      limit(transcribeLimitMs)
      stopCapture?.()
    },
    cancel: end,
  }
}
