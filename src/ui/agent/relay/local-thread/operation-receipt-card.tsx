import { Button } from '#ui/base/kit/button.tsx'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Text } from '#ui/base/kit/text.tsx'
import {
  canDismissControlOperation,
  type ControlOperation,
  isThreadEnded,
  isThreadReleased,
} from '#ui/state/delivery/control-operation.ts'

export interface OperationReceiptCardProps {
  receipt: ControlOperation | null
  error: string | null
  busy: boolean
  unresolved: boolean
  canDismiss?: boolean
  /** In a dialog, which has a frame already. */
  plain?: boolean
  onCheck: () => void
  onDismiss: () => void
}

const named = (action: string | undefined, name: string) => action === name || action === `claude.${name}`

function receiptText(receipt: ControlOperation | null): string {
  if (receipt && isThreadEnded(receipt)) return 'Session ended and Relay resources removed. Native history is kept.'
  if (named(receipt?.action, 'threads.end') && receipt?.end?.status === 'cleanup_pending')
    return 'The native session stopped. Relay resource cleanup is pending.'
  switch (receipt?.state) {
    case 'completed':
      if (!named(receipt.action, 'threads.release')) return 'The coding agent accepted the operation.'
      return isThreadReleased(receipt)
        ? 'The local control connection is released. History is kept.'
        : 'The local release was not confirmed. Inspect the native thread before trying again.'
    case 'uncertain':
      return 'Delivery is uncertain. Inspect the thread before sending again.'
    case 'failed':
      return 'The coding agent could not complete the operation.'
    case 'expired':
      return 'The computer did not claim this request before it expired.'
    default:
      return 'Waiting for your computer…'
  }
}

/** What became of the last request to a computer. */
export function OperationReceiptCard({
  receipt,
  error,
  busy,
  unresolved,
  canDismiss = true,
  plain = false,
  onCheck,
  onDismiss,
}: OperationReceiptCardProps) {
  const isShown = receipt !== null || error !== null || unresolved
  const isEndOpen = named(receipt?.action, 'threads.end') && !canDismissControlOperation(receipt!)
  return (
    <div aria-live="polite" className="shrink-0 empty:hidden">
      {isShown && (
        <div
          className={mergeClassNames('text-ui-compact', !plain && 'mx-3 mb-2 rounded-lg border border-line px-3 py-2')}
        >
          <p className={mergeClassNames('text-pretty wrap-anywhere', error !== null && 'text-tone-danger')}>
            {error ?? receiptText(receipt)}
          </p>
          {receipt && (
            <Text as="p" size="xs" tone="subtle" mono truncate title={receipt.id}>
              {receipt.id}
            </Text>
          )}
          <div className="mt-2 flex flex-wrap gap-2 empty:hidden">
            {unresolved && (
              <Button variant="outline" size="compact" disabled={busy} focusableWhenDisabled onClick={onCheck}>
                Check same request
              </Button>
            )}
            {canDismiss && !isEndOpen && (
              <Button variant="ghost" size="compact" disabled={busy} focusableWhenDisabled onClick={onDismiss}>
                Dismiss receipt
              </Button>
            )}
          </div>
        </div>
      )}
    </div>
  )
}
