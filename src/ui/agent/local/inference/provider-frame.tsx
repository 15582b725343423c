import type { KeyboardEvent, ReactNode } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { FailureText } from '#ui/base/kit/text.tsx'

export interface ProviderFrameProps {
  error: string | null
  isBusy: boolean
  connectLabel: string
  canConnect: boolean
  /** Without it there is nothing to connect yet. */
  onConnect?: (() => void) | undefined
  onCancel: () => void
  /** More buttons, in front of Cancel. */
  actions?: ReactNode
  children: ReactNode
}

/** A form inside a form: the line at its side shows what its own Cancel ends. */
export function ProviderFrame({ onConnect, onCancel, ...props }: ProviderFrameProps) {
  const { error, isBusy, connectLabel, canConnect, actions, children } = props
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'Enter' || !(event.target instanceof HTMLInputElement) || event.nativeEvent.isComposing) return
    // The form around would be sent.
    event.preventDefault()
    onConnect?.()
  }
  return (
    <div role="group" onKeyDown={onKeyDown} className="flex flex-col gap-3 border-s-2 border-line ps-3.5">
      {children}
      <FailureText>{error}</FailureText>
      <div className="flex items-center gap-1">
        {onConnect && (
          <Button variant="outline" size="compact" busy={isBusy} disabled={!canConnect} onClick={onConnect}>
            {connectLabel}
          </Button>
        )}
        {actions}
        <Button variant="ghost" size="compact" disabled={isBusy} onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </div>
  )
}
