import {
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  useEffect,
  useState,
  useSyncExternalStore,
} from 'react'
import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { lateCode } from '#ui/base/common/late-code.ts'
import { isPageSeen, onAttentionChange } from '#ui/base/common/page-attention.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import {
  createDictationStore,
  type DictationStart,
  type DictationState,
  type DictationStore,
} from './dictation-store.ts'

export interface DictationButtonProps extends DictationStart {
  disabled?: boolean | undefined
}

const labels: Readonly<Record<DictationState, string>> = {
  idle: 'Hold to talk',
  connecting: 'Starting microphone…',
  listening: 'Release to send',
  transcribing: 'Transcribing…',
  sending: 'Sending…',
  sent: 'Sent to agent',
}

const usePanel = lateCode(() => import('./dictation-panel.tsx'), { isOptional: true })

/** A screen reader or a switch presses and releases at once, without a pointer. */
const isPlainClick = ({ nativeEvent }: MouseEvent) => (nativeEvent as globalThis.PointerEvent).pointerType === ''

const isHoldKey = ({ key }: KeyboardEvent) => key === ' ' || key === 'Enter'

/**
 * Listens while it is held, and sends what was said. For who cannot hold it, a click starts and the next one sends. The
 * composer's box around it shows how that goes.
 */
export function DictationButton({ disabled = false, createSession, onTranscript, onBusy }: DictationButtonProps) {
  const [dictation] = useState(createDictationStore)
  const { state, seconds, levels, error } = useSyncExternalStore(dictation.subscribe, dictation.getSnapshot)
  const panel = usePanel(state !== 'idle')
  useCancelling(dictation, state !== 'idle')
  useEffect(() => {
    if (error === null) return
    // Whoever writes instead has read it.
    addEventListener('beforeinput', dictation.dismissError)
    return () => removeEventListener('beforeinput', dictation.dismissError)
  }, [dictation, error])

  const [isHeld, setIsHeld] = useState(true)
  const begin = (byHolding = true) => {
    if (disabled) return
    setIsHeld(byHolding)
    dictation.start({ createSession, onTranscript, onBusy })
  }
  const isOpen = state === 'connecting' || state === 'listening'
  const wayToSend = isHeld ? 'Release to send' : 'Press again to send'
  const label = state === 'listening' ? wayToSend : labels[state]
  return (
    <>
      {state !== 'idle' && panel && (
        <panel.DictationPanel text={state === 'listening' ? 'Listening' : label} {...{ seconds, levels }} />
      )}
      {error && (
        <p role="alert" className="min-w-0 flex-auto pe-2 text-end text-ui-sm text-tone-danger">
          {error}
        </p>
      )}
      {isOpen && <span className="pe-1 text-ui-sm text-fg-muted">{wayToSend} · Esc to cancel</span>}
      <IconButton
        icon={iconOf(state)}
        label={label}
        title={`${label}. ${isHeld ? 'Release to send automatically. ' : ''}Escape to cancel.`}
        size="compact"
        shape={isOpen ? 'circle' : 'square'}
        // While it runs, the button keeps the focus and hears the release.
        disabled={disabled && state === 'idle'}
        className={mergeClassNames(
          'touch-none',
          isOpen &&
            'bg-tone-danger text-bg ring-4 ring-tone-danger-subtle hovered:bg-tone-danger hovered:text-bg pressed:bg-tone-danger pressed:text-bg',
        )}
        onPointerDown={(event: PointerEvent) => {
          if (event.button !== 0) return
          event.currentTarget.setPointerCapture(event.pointerId)
          begin()
        }}
        onPointerUp={dictation.finish}
        onPointerCancel={dictation.cancel}
        onLostPointerCapture={dictation.finish}
        onKeyDown={(event: KeyboardEvent) => {
          if (!isHoldKey(event)) return
          event.preventDefault()
          if (!event.repeat) begin()
        }}
        onKeyUp={(event: KeyboardEvent) => {
          if (isHoldKey(event)) dictation.finish()
        }}
        onClick={(event: MouseEvent) => {
          if (!isPlainClick(event)) return
          if (isOpen) dictation.finish()
          else begin(false)
        }}
        onBlur={dictation.stopListening}
      />
    </>
  )
}

function iconOf(state: DictationState) {
  if (state === 'transcribing' || state === 'sending') return <DotGridSpinner />
  return state === 'sent' ? iconRegistry.Check : iconRegistry.Mic
}

/** Nobody is heard whose attention is elsewhere. */
function useCancelling(dictation: DictationStore, isRunning: boolean) {
  useEffect(() => {
    if (!isRunning) return
    const cancelByKey = (event: globalThis.KeyboardEvent) => {
      if (event.key === 'Escape') dictation.cancel()
    }
    addEventListener('keydown', cancelByKey)
    addEventListener('blur', dictation.stopListening)
    const stopWatching = onAttentionChange(() => {
      if (!isPageSeen()) dictation.stopListening()
    })
    return () => {
      removeEventListener('keydown', cancelByKey)
      removeEventListener('blur', dictation.stopListening)
      stopWatching()
    }
  }, [dictation, isRunning])
  useEffect(() => dictation.cancel, [dictation])
}
