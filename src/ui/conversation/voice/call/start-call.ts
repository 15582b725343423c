import { answerCallOffer, parseProviderEvent } from '../provider.ts'
import { type LevelMeter, startLevelMeter } from './audio-level.ts'
import { type CallEventOptions, connectionFailed, voiceCallEvents } from './call-events.ts'

export interface VoiceCallOptions extends Omit<CallEventOptions, 'signal' | 'send'> {
  /** A short-lived credential for the voice provider. */
  readonly createSession: (signal: AbortSignal) => Promise<{ readonly value: string }>
  readonly onAudioLevel: (level: number) => void
}

export interface VoiceCall {
  end(): void
  /** Stops the agent's voice. */
  interrupt(): void
  mute(on: boolean): void
}

const connectLimitMs = 30_000
const disconnectedLimitMs = 10_000
const callLimitMs = 600_000

const disconnected = 'The call disconnected. Start a new call to reconnect.'

const isRefused = (error: unknown) => error instanceof DOMException && error.name === 'NotAllowedError'

const startFailure = (error: unknown) =>
  isRefused(error)
    ? 'Microphone access was denied. Allow microphone access, then try again.'
    : 'Could not start the call. Check microphone access and your connection, then try again.'

export function startVoiceCall(options: VoiceCallOptions): VoiceCall {
  const { createSession, onPhase, onCaption, onError, onAudioLevel } = options
  const life = new AbortController()
  const { signal } = life
  let microphone: MediaStream | null = null
  let channel: RTCDataChannel | null = null
  let meter: LevelMeter | null = null
  let isMuted = false

  const whenOver = (release: () => void) => signal.addEventListener('abort', release, { once: true })

  function end(): void {
    if (signal.aborted) return
    life.abort()
    onPhase('ended')
  }

  function fail(text: string): void {
    if (signal.aborted) return
    onError(text)
    end()
  }

  function after(ms: number, act: () => void): () => void {
    const timer = setTimeout(act, ms)
    const cancel = () => clearTimeout(timer)
    whenOver(cancel)
    return cancel
  }

  const send = (event: object) => {
    if (channel?.readyState === 'open') channel.send(JSON.stringify(event))
  }
  const events = voiceCallEvents({ ...options, signal, send, onError: fail })
  const hear = () => microphone?.getAudioTracks().forEach((track) => (track.enabled = !isMuted))

  async function openMicrophone(): Promise<MediaStream> {
    const audio = { echoCancellation: true, noiseSuppression: true, autoGainControl: true }
    const stream = await navigator.mediaDevices.getUserMedia({ audio })
    const release = () => stream.getTracks().forEach((track) => track.stop())
    if (signal.aborted) release()
    signal.throwIfAborted()
    whenOver(release)
    for (const track of stream.getTracks()) {
      track.onended = () => fail('The microphone disconnected. Reconnect it and start a new call.')
    }
    return stream
  }

  function openPeer(): RTCPeerConnection {
    const peer = new RTCPeerConnection()
    whenOver(() => peer.close())
    const player = new Audio()
    player.autoplay = true
    whenOver(() => (player.srcObject = null))
    peer.ontrack = ({ track, streams }) => {
      const heard = streams[0] ?? new MediaStream([track])
      player.srcObject = heard
      meter?.addPlayback(heard)
      player.play().catch((error: unknown) => {
        if (isRefused(error)) fail('Audio playback was blocked. Allow audio, then start a new call.')
      })
    }
    let stopWaiting: (() => void) | null = null
    peer.onconnectionstatechange = () => {
      stopWaiting?.()
      if (peer.connectionState === 'failed') fail(disconnected)
      if (peer.connectionState === 'disconnected') stopWaiting = after(disconnectedLimitMs, () => fail(disconnected))
    }
    return peer
  }

  function openChannel(peer: RTCPeerConnection, onOpen: () => void): RTCDataChannel {
    const opened = peer.createDataChannel('oai-events')
    whenOver(() => opened.close())
    opened.onopen = () => {
      if (!signal.aborted) onOpen()
    }
    opened.onmessage = ({ data }) => {
      if (signal.aborted) return
      const event = parseProviderEvent(data)
      if (event) events.receive(event)
      else fail(connectionFailed)
    }
    opened.onerror = () => fail(connectionFailed)
    opened.onclose = () => fail(disconnected)
    return opened
  }

  async function connect(): Promise<void> {
    const stopWaiting = after(connectLimitMs, () =>
      fail('The call could not connect. Check your connection and try again.'),
    )
    microphone = await openMicrophone()
    hear()
    meter = startLevelMeter(microphone, () => isMuted, onAudioLevel)
    whenOver(meter.stop)
    const peer = openPeer()
    for (const track of microphone.getTracks()) peer.addTrack(track, microphone)
    channel = openChannel(peer, () => {
      stopWaiting()
      after(callLimitMs, () => {
        onCaption('Call ended after 10 minutes. Start another whenever you’re ready.')
        end()
      })
      onPhase('listening')
      events.start()
    })
    const offer = await peer.createOffer()
    await peer.setLocalDescription(offer)
    const { value } = await createSession(signal)
    const answer = await answerCallOffer(offer.sdp ?? '', value, signal)
    signal.throwIfAborted()
    await peer.setRemoteDescription({ type: 'answer', sdp: answer })
  }

  connect().catch((error: unknown) => fail(startFailure(error)))

  return {
    end,
    interrupt: events.interrupt,
    mute(on) {
      isMuted = on
      hear()
      if (on) send({ type: 'input_audio_buffer.clear' })
    },
  }
}
