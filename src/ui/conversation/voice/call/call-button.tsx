import { memo, type ReactNode, useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react'
import { createPortal } from 'react-dom'
import { lateCode } from '#ui/base/common/late-code.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import type { ButtonVariant } from '#ui/base/kit/button-variants.ts'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { type CallStart, type CallStore, createCallStore, isLive } from './call-store.ts'

export interface CallButtonProps extends CallStart {
  agentName: string
  avatar?: ReactNode
  disabled?: boolean | undefined
  onStart?: (() => void) | undefined
  /** Where the button stands; nowhere while that is null. The call itself is shown here. */
  triggerContainer: HTMLElement | null
  triggerVariant?: ButtonVariant | undefined
  triggerClassName?: string | undefined
}

const useCallPanel = lateCode(() => import('./call-panel.tsx'), { isRare: true })

/** Talks to the agent as on the phone. */
export const CallButton = memo(function CallButton({
  agentName,
  avatar,
  disabled = false,
  createSession,
  ask,
  onBusy,
  onStart,
  triggerContainer,
  triggerVariant = 'ghost',
  triggerClassName,
}: CallButtonProps) {
  const [call] = useState(createCallStore)
  const snapshot = useSyncExternalStore(call.subscribe, call.getSnapshot)
  const isOn = isLive(snapshot)
  useEndOfCall(call, isOn)
  const isShown = snapshot.phase !== null || snapshot.error !== null
  const panel = useCallPanel(isShown)
  const label = `Call ${agentName}`
  const trigger = useRef<HTMLButtonElement>(null)
  /** For buttons that go when they are pressed. */
  const withFocusBack = (action: () => void) => () => {
    trigger.current?.focus({ preventScroll: true })
    action()
  }
  return (
    <>
      {triggerContainer &&
        createPortal(
          <IconButton
            ref={trigger}
            icon={iconRegistry.Phone}
            label={label}
            variant={triggerVariant}
            size="compact"
            pressed={isOn}
            disabled={disabled}
            className={triggerClassName}
            onClick={() => {
              if (isOn) return
              call.start({ createSession, ask, onBusy })
              onStart?.()
            }}
          />,
          triggerContainer,
        )}
      {isShown && panel && (
        <panel.CallPanel
          {...{ call, snapshot, label, agentName, avatar }}
          onEnd={withFocusBack(call.end)}
          onDismissError={withFocusBack(call.dismissError)}
        />
      )}
    </>
  )
})

/** Whoever leaves hangs up. */
function useEndOfCall(call: CallStore, isOn: boolean) {
  const endByKey = useEffectEvent((event: KeyboardEvent) => {
    // An open menu or dialog takes the key first.
    if (event.key === 'Escape' && !event.defaultPrevented) call.end()
  })
  useEffect(() => {
    if (!isOn) return
    addEventListener('keydown', endByKey)
    addEventListener('pagehide', call.end)
    return () => {
      removeEventListener('keydown', endByKey)
      removeEventListener('pagehide', call.end)
    }
  }, [call, isOn])
  useEffect(() => call.end, [call])
}
