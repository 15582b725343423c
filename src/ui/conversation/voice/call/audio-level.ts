/** How loud samples between −1 and 1 sound, from 0 to 1. */
export function levelOf(samples: Float32Array): number {
  let sum = 0
  for (const sample of samples) sum += sample * sample
  return Math.min(1, Math.max(0, (Math.sqrt(sum / samples.length) - 0.008) * 6))
}

/** The caller's voice counts before the agent's. */
export function louderVoice(microphone: number, playback: number | null): number {
  return microphone > 0.08 || playback === null ? microphone : playback
}

/** The next shown level, which rises quicker than it falls. */
export function smoothLevel(shown: number, level: number, elapsedMs: number): number {
  const next = level + (shown - level) * Math.exp(-Math.min(elapsedMs, 100) / (level > shown ? 40 : 140))
  return next < 0.001 ? 0 : next
}

export interface LevelMeter {
  addPlayback(stream: MediaStream): void
  stop(): void
}

export function startLevelMeter(
  microphone: MediaStream,
  isMuted: () => boolean,
  onLevel: (level: number) => void,
): LevelMeter {
  const context = new AudioContext()
  const samples = new Float32Array(512)
  const listenTo = (stream: MediaStream) => {
    const analyser = new AnalyserNode(context, { fftSize: samples.length })
    context.createMediaStreamSource(stream).connect(analyser)
    return () => {
      analyser.getFloatTimeDomainData(samples)
      return levelOf(samples)
    }
  }
  const readMicrophone = listenTo(microphone)
  let readPlayback: (() => number) | null = null
  let shown = 0
  let last: number | null = null

  const draw = (time: number) => {
    const playback = readPlayback?.() ?? null
    const level = louderVoice(isMuted() ? 0 : readMicrophone(), playback === 0 ? null : playback)
    const next = smoothLevel(shown, level, last === null ? 16 : time - last)
    last = time
    if (next !== shown) onLevel((shown = next))
    frame = requestAnimationFrame(draw)
  }
  let frame = requestAnimationFrame(draw)
  return {
    addPlayback(stream) {
      readPlayback = listenTo(stream)
    },
    stop() {
      cancelAnimationFrame(frame)
      void context.close()
    },
  }
}
