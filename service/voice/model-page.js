/**
 * Runs in a browser page: the voice model at the other end of a call. It hums while it speaks, takes what it hears for
 * a question, and hands that to the agent.
 */
const wait = (ms) => new Promise((resolve) => setTimeout(resolve, ms))

globalThis.answerCall = async (offer, script) => {
  const peer = new RTCPeerConnection()
  const context = new AudioContext()
  const voice = new GainNode(context, { gain: 0 })
  const output = context.createMediaStreamDestination()
  const tone = new OscillatorNode(context, { frequency: 180 })
  tone.connect(voice).connect(output)
  tone.start()
  for (const track of output.stream.getTracks()) peer.addTrack(track, output.stream)

  const received = []
  const results = []
  let channel
  let isSpeaking = false
  const send = (event) => channel.readyState === 'open' && channel.send(JSON.stringify(event))

  async function say(text) {
    isSpeaking = true
    send({ type: 'response.created' })
    send({ type: 'output_audio_buffer.started' })
    voice.gain.value = 0.4
    for (const word of text.split(/(?<= )/)) {
      if (!isSpeaking) break
      send({ type: 'response.output_audio_transcript.delta', delta: word })
      await wait(script.wordMs)
    }
    voice.gain.value = 0
    isSpeaking = false
    send({ type: 'response.done', response: { status: 'completed', output: [] } })
    send({ type: 'output_audio_buffer.stopped' })
  }

  async function hear() {
    send({ type: 'input_audio_buffer.speech_started' })
    await wait(script.wordMs * 4)
    send({ type: 'input_audio_buffer.speech_stopped' })
    send({ type: 'conversation.item.input_audio_transcription.completed', transcript: script.question })
    send({ type: 'response.created' })
    const call = {
      type: 'function_call',
      name: 'ask_agent',
      call_id: 'question',
      arguments: JSON.stringify({ message: script.question }),
    }
    // Twice, as the provider may report an item more than once.
    send({ type: 'response.done', response: { status: 'completed', output: [call, call] } })
  }

  const answers = {
    async 'response.create'() {
      const [result] = results.splice(0)
      await say(result ? (JSON.parse(result).response ?? 'It is done.') : script.greeting)
      if (!result) void listen()
    },
    'response.cancel'() {
      isSpeaking = false
    },
    'conversation.item.create'({ item }) {
      results.push(item.output)
    },
  }

  let microphone
  /** Waits for a sound from the caller. */
  async function listen() {
    const samples = new Float32Array(512)
    while (peer.connectionState !== 'closed') {
      microphone?.getFloatTimeDomainData(samples)
      if (samples.some((sample) => Math.abs(sample) > 0.05)) return hear()
      await wait(50)
    }
  }

  peer.ontrack = ({ streams: [stream] }) => {
    // Chromium gives no samples of a remote stream that no element plays.
    const player = new Audio()
    player.srcObject = stream
    player.muted = true
    void player.play()
    microphone = new AnalyserNode(context, { fftSize: 512 })
    context.createMediaStreamSource(stream).connect(microphone)
  }
  peer.ondatachannel = (event) => {
    channel = event.channel
    channel.onmessage = ({ data }) => {
      const message = JSON.parse(data)
      received.push(message)
      void answers[message.type]?.(message)
    }
  }
  globalThis.received = received

  await peer.setRemoteDescription({ type: 'offer', sdp: offer })
  await peer.setLocalDescription(await peer.createAnswer())
  if (peer.iceGatheringState !== 'complete')
    await new Promise((resolve) => {
      peer.onicegatheringstatechange = () => peer.iceGatheringState === 'complete' && resolve()
    })
  return peer.localDescription.sdp
}
