import { type ReactElement, type ReactNode, useRef, useState } from 'react'
import {
  AlertDialog,
  AlertDialogBody,
  AlertDialogClose,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
  AlertDialogTrigger,
} from '../kit/alert-dialog.tsx'
import { Button } from '../kit/button.tsx'
import { FailureText } from '../kit/text.tsx'
import { useAction } from './use-action.ts'

export interface ConfirmDialogProps {
  title: ReactNode
  description?: ReactNode
  confirmLabel: string
  /** In place of `confirmLabel` while the action runs. */
  pendingLabel?: string
  cancelLabel?: string
  /** `danger`: what is confirmed cannot be taken back, so the keyboard starts at Cancel. */
  tone?: 'default' | 'danger'
  /** The dialog closes when this succeeds, and shows the message of a failure. */
  onConfirm: () => unknown
  fallbackError?: string
  /** The button that opens the dialog. */
  trigger?: ReactElement
  open?: boolean
  defaultOpen?: boolean
  onOpenChange?: (open: boolean) => void
  /** Between the description and the buttons. */
  children?: ReactNode
}

export function ConfirmDialog({
  title,
  description,
  confirmLabel,
  pendingLabel = confirmLabel,
  cancelLabel = 'Cancel',
  tone = 'default',
  onConfirm,
  fallbackError = 'Something went wrong. Try again.',
  trigger,
  open: givenOpen,
  defaultOpen = false,
  onOpenChange,
  children,
}: ConfirmDialogProps) {
  const [ownOpen, setOwnOpen] = useState(defaultOpen)
  const { pending, error, clearError, run } = useAction()
  const cancelButton = useRef<HTMLButtonElement>(null)

  const setOpen = (open: boolean) => {
    setOwnOpen(open)
    onOpenChange?.(open)
  }
  const confirm = () =>
    run(async () => {
      await onConfirm()
      setOpen(false)
    }, fallbackError)

  return (
    <AlertDialog
      open={givenOpen ?? ownOpen}
      onOpenChange={(open) => pending || setOpen(open)}
      // Here, since whoever gives `open` opens the dialog without asking it.
      onOpenChangeComplete={(open) => open || clearError()}
    >
      {trigger && <AlertDialogTrigger render={trigger} />}
      <AlertDialogContent backdrop="always" initialFocus={tone === 'danger' ? cancelButton : undefined}>
        <AlertDialogHeader>
          <AlertDialogTitle>{title}</AlertDialogTitle>
          {description && <AlertDialogDescription>{description}</AlertDialogDescription>}
        </AlertDialogHeader>
        {(children || error) && (
          <AlertDialogBody>
            {children}
            <FailureText size="md">{error}</FailureText>
          </AlertDialogBody>
        )}
        <AlertDialogFooter>
          <AlertDialogClose
            ref={cancelButton}
            render={
              <Button variant="outline" disabled={pending} focusableWhenDisabled>
                {cancelLabel}
              </Button>
            }
          />
          <Button variant={tone === 'danger' ? 'danger' : 'primary'} busy={pending} onClick={() => void confirm()}>
            {pending ? pendingLabel : confirmLabel}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
