import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Spinner } from '#ui/base/kit/spinner.tsx'
import { Surface } from '#ui/base/kit/surface.tsx'

export interface ConversationNoticeProps {
  message: string
  /** `status` is for what goes on right now. */
  tone?: 'error' | 'status' | 'note'
  action?: string
  pending?: boolean
  pendingLabel?: string
  onAction?: (() => void) | undefined
  onDismiss?: (() => void) | undefined
}

/** One line about the conversation, with at most one way on. */
export function ConversationNotice({
  message,
  tone = 'error',
  action,
  pending = false,
  pendingLabel = action,
  onAction,
  onDismiss,
}: ConversationNoticeProps) {
  return (
    <Surface
      role={tone === 'error' ? 'alert' : 'status'}
      tone="default"
      elevation="edge"
      bordered={false}
      className="pointer-events-auto flex min-h-10 w-full items-center gap-2.5 rounded-popup bg-raised py-1.5 ps-3 pe-1.5 text-ui-compact"
    >
      {tone === 'status' && <Spinner size="sm" label={null} />}
      {tone === 'error' && <Icon icon={iconRegistry.CircleAlert} tone="danger" />}
      {tone === 'note' && <Icon icon={iconRegistry.Info} tone="muted" />}
      <span title={message} className="line-clamp-3 min-w-0 flex-1 wrap-anywhere">
        {message}
      </span>
      {action && onAction && (
        <Button variant="outline" size="compact" disabled={pending} focusableWhenDisabled onClick={onAction}>
          {pending ? pendingLabel : action}
        </Button>
      )}
      {onDismiss && <IconButton icon={iconRegistry.X} label="Dismiss" size="compact" onClick={onDismiss} />}
    </Surface>
  )
}
