/** Runs beside the page, where sound is processed. It turns the microphone into frames for the transcription. */

interface ProcessorPort {
  onmessage: ((event: { readonly data: unknown }) => void) | null
  postMessage(message: unknown, transfer?: readonly ArrayBuffer[]): void
}

declare const AudioWorkletProcessor: new () => { readonly port: ProcessorPort }
declare function registerProcessor(name: string, processor: new () => object): void

/** A tenth of a second. */
const frameLength = 2400

class VoiceCapture extends AudioWorkletProcessor {
  private frame = new Int16Array(frameLength)
  private filled = 0
  private isStopped = false

  constructor() {
    super()
    this.port.onmessage = ({ data }) => {
      if (data !== 'stop' || this.isStopped) return
      this.isStopped = true
      if (this.filled > 0) this.post()
      this.port.postMessage(null)
    }
  }

  private post(): void {
    const samples = this.frame.slice(0, this.filled)
    this.filled = 0
    this.port.postMessage(samples, [samples.buffer])
  }

  process([input]: readonly (readonly Float32Array[])[]): boolean {
    if (this.isStopped) return false
    for (const sample of input?.[0] ?? []) {
      const clamped = Math.min(1, Math.max(-1, sample))
      this.frame[this.filled++] = clamped * (clamped < 0 ? 32_768 : 32_767)
      if (this.filled === frameLength) this.post()
    }
    return true
  }
}

registerProcessor('voice-capture', VoiceCapture)
