import type { ReactNode } from 'react'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { CallPhase } from './call-events.ts'
import { type CallSnapshot, type CallStore, isLive } from './call-store.ts'
import { LevelBars } from './level-bars.tsx'

const phaseLabels: Readonly<Partial<Record<CallPhase, string>>> = {
  connecting: 'Connecting…',
  listening: 'Listening',
  thinking: 'Thinking…',
  ended: 'Call ended',
}

export interface CallPanelProps {
  call: CallStore
  snapshot: CallSnapshot
  label: string
  agentName: string
  avatar: ReactNode
  onEnd: () => void
  onDismissError: () => void
}

/** The call that runs, or why the last one ended. */
export function CallPanel({ call, snapshot, label, agentName, avatar, onEnd, onDismissError }: CallPanelProps) {
  const isOn = isLive(snapshot)
  return (
    <>
      {snapshot.phase !== null && (
        <section
          aria-label={label}
          className="mb-2 flex h-12 items-center gap-2 rounded-full border border-line bg-raised ps-2.5 pe-2 shadow-composer"
        >
          {avatar}
          <LevelBars level={call.level} isAgent={snapshot.phase === 'speaking'} />
          <span role="status" className="min-w-0 flex-1 truncate ps-1 font-medium">
            {isOn && snapshot.isMuted && snapshot.phase !== 'connecting'
              ? 'Microphone muted'
              : (phaseLabels[snapshot.phase] ?? agentName)}
          </span>
          {isOn && <CallControls call={call} phase={snapshot.phase} isMuted={snapshot.isMuted} onEnd={onEnd} />}
        </section>
      )}
      {snapshot.error ? (
        <div className="mb-2 flex items-start gap-2 px-3 text-ui-md text-tone-danger">
          <p role="alert" className="min-w-0 flex-1 text-pretty">
            {snapshot.error}
          </p>
          <IconButton icon={iconRegistry.X} label="Dismiss" size="compact-xs" onClick={onDismissError} />
        </div>
      ) : (
        snapshot.caption && (
          <Text tone="muted" className="mb-2 line-clamp-3 px-3 text-pretty">
            {snapshot.caption}
          </Text>
        )
      )}
    </>
  )
}

interface CallControlsProps extends Pick<CallPanelProps, 'call' | 'onEnd'> {
  phase: CallPhase
  isMuted: boolean
}

function CallControls({ call, phase, isMuted, onEnd }: CallControlsProps) {
  return (
    <>
      <IconButton
        icon={isMuted ? iconRegistry.MicOff : iconRegistry.Mic}
        label={isMuted ? 'Unmute microphone' : 'Mute microphone'}
        shape="circle"
        size="compact"
        pressed={isMuted}
        onClick={() => call.mute(!isMuted)}
      />
      {phase === 'speaking' && (
        <Button size="compact-md" onClick={call.interrupt}>
          Stop speaking
        </Button>
      )}
      <IconButton
        icon={iconRegistry.PhoneOff}
        label="End call"
        title="End call (Escape)"
        shape="circle"
        size="compact"
        className="bg-tone-danger text-bg hovered:bg-tone-danger/85 hovered:text-bg"
        onClick={onEnd}
      />
    </>
  )
}
