import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { beginLate, type LateSession } from '../late-session.ts'
import type { CaptureState, Dictation, DictationOptions } from './start-dictation.ts'

export type DictationState = 'idle' | CaptureState | 'sending' | 'sent'

export interface DictationSnapshot {
  readonly state: DictationState
  readonly seconds: number
  /** The newest last, each from 0 to 1. */
  readonly levels: readonly number[]
  readonly error: string | null
}

export interface DictationStart {
  readonly createSession: DictationOptions['createSession']
  /** Whether the text was sent. */
  readonly onTranscript: (text: string) => Promise<boolean>
  readonly onBusy: (isBusy: boolean) => void
}

export interface DictationStore extends ReadableStore<DictationSnapshot> {
  start(options: DictationStart): void
  finish(): void
  cancel(): void
  /** Ends it while the microphone is open. What was already said is still sent. */
  stopListening(): void
  dismissError(): void
}

const levelCount = 40
const sampleRate = 24_000
const quietLevel = 0.08
const sentShownMs = 1800
/** Nobody says anything in this time: it was a click. */
const clickMs = 300
const sendFailure = 'Message could not be sent. Your transcript is in the draft for retry.'

const silence = Array.from({ length: levelCount }, () => quietLevel)
const idle: DictationSnapshot = { state: 'idle', seconds: 0, levels: silence, error: null }

function levelOfFrame(frame: Int16Array): number {
  let sum = 0
  for (const sample of frame) sum += (sample / 32_768) ** 2
  return Math.max(quietLevel, Math.min(1, Math.sqrt(sum / frame.length) * 5))
}

export function createDictationStore(): DictationStore {
  const store = createSnapshotStore(idle)
  let current: { readonly session: LateSession<Dictation>; readonly onBusy: DictationStart['onBusy'] } | null = null
  let samples = 0
  let startedAt = 0
  const change = (patch: Partial<DictationSnapshot>) => store.set({ ...store.getSnapshot(), ...patch })

  function rest(error: string | null): void {
    const ended = current
    current = null
    ended?.session.end((dictation) => dictation.cancel())
    store.set({ ...idle, error })
    ended?.onBusy(false)
  }

  async function send(text: string, onTranscript: DictationStart['onTranscript']): Promise<void> {
    const mine = current
    if (text === '') return rest(null)
    change({ state: 'sending' })
    let isSent: boolean
    try {
      isSent = await onTranscript(text)
    } catch {
      if (current === mine) rest(sendFailure)
      return
    }
    if (current !== mine) return
    if (!isSent) return rest(null)
    change({ state: 'sent', levels: silence })
    setTimeout(() => {
      if (current === mine) rest(null)
    }, sentShownMs)
  }

  function hear(frame: Int16Array): void {
    samples += frame.length
    const { levels } = store.getSnapshot()
    change({ levels: [...levels.slice(1), levelOfFrame(frame)], seconds: Math.floor(samples / sampleRate) })
  }

  function cancel(): void {
    if (current) rest(null)
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    start({ createSession, onTranscript, onBusy }) {
      // Whoever has more to say need not wait until the last word about the message before has gone.
      if (store.getSnapshot().state === 'sent') rest(null)
      if (current) return
      samples = 0
      startedAt = Date.now()
      store.set({ ...idle, state: 'connecting' })
      const session = beginLate(
        async (whileOn) => {
          const { startDictation } = await import('./start-dictation.ts')
          return () =>
            startDictation({
              createSession,
              onState: whileOn((state) => change(state === 'transcribing' ? { state, levels: silence } : { state })),
              onAudio: whileOn(hear),
              onTranscript: whileOn((text) => void send(text, onTranscript)),
              onError: whileOn(rest),
            })
        },
        () => rest('Voice input failed. Try again.'),
      )
      current = { session, onBusy }
      onBusy(true)
    },
    finish() {
      if (current && Date.now() - startedAt < clickMs) rest('Hold to talk')
      else current?.session.tell((dictation) => dictation.finish())
    },
    cancel,
    stopListening() {
      if (['connecting', 'listening'].includes(store.getSnapshot().state)) cancel()
    },
    dismissError: () => change({ error: null }),
  }
}
