import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { beginLate, type LateSession } from '../late-session.ts'
import type { CallPhase } from './call-events.ts'
import type { VoiceCall, VoiceCallOptions } from './start-call.ts'

export interface CallSnapshot {
  /** Null when there is no call to show. */
  readonly phase: CallPhase | null
  readonly isMuted: boolean
  readonly caption: string
  /** Why the last call ended. It stays until the next one. */
  readonly error: string | null
}

export type CallStart = Pick<VoiceCallOptions, 'createSession' | 'ask'> & {
  readonly onBusy: (isBusy: boolean) => void
}

export interface CallStore extends ReadableStore<CallSnapshot> {
  readonly level: ReadableStore<number>
  start(options: CallStart): void
  end(): void
  interrupt(): void
  mute(on: boolean): void
  dismissError(): void
}

const noCall: CallSnapshot = { phase: null, isMuted: false, caption: '', error: null }
const endedShownMs = 1800

export const isLive = ({ phase }: CallSnapshot): boolean => phase !== null && phase !== 'ended'

export function createCallStore(): CallStore {
  const store = createSnapshotStore(noCall)
  const level = createSnapshotStore(0)
  let current: { readonly session: LateSession<VoiceCall>; readonly onBusy: CallStart['onBusy'] } | null = null
  let hiding: ReturnType<typeof setTimeout> | undefined
  const change = (patch: Partial<CallSnapshot>) => store.set({ ...store.getSnapshot(), ...patch })

  function over(): void {
    const ended = current
    if (!ended) return
    current = null
    ended.session.end((call) => call.end())
    level.set(0)
    change({ phase: 'ended' })
    hiding = setTimeout(() => change({ phase: null, caption: '' }), endedShownMs)
    ended.onBusy(false)
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    level,
    start({ createSession, ask, onBusy }) {
      if (isLive(store.getSnapshot())) return
      clearTimeout(hiding)
      store.set({ ...noCall, phase: 'connecting' })
      const session = beginLate(
        async (whileOn) => {
          const { startVoiceCall } = await import('./start-call.ts')
          return () =>
            startVoiceCall({
              createSession,
              ask,
              onPhase: whileOn((phase) => (phase === 'ended' ? over() : change({ phase }))),
              onCaption: whileOn((caption) => change({ caption })),
              onError: whileOn((error) => change({ error })),
              onAudioLevel: whileOn(level.set),
            })
        },
        () => {
          change({ error: 'Could not start the call. Check microphone access and your connection, then try again.' })
          over()
        },
      )
      current = { session, onBusy }
      onBusy(true)
    },
    end: over,
    interrupt: () => current?.session.tell((call) => call.interrupt()),
    mute(on) {
      change({ isMuted: on })
      current?.session.tell((call) => call.mute(on))
    },
    dismissError: () => change({ error: null }),
  }
}
