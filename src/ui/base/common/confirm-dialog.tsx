import { type ReactElement, type ReactNode, useRef, useState } from 'react'
import { errorText } from '#shared/api-error.ts'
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
  const [pending, setPending] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const isRunning = useRef(false)
  const cancelButton = useRef<HTMLButtonElement>(null)

  const setOpen = (open: boolean) => {
    if (isRunning.current) return
    setOwnOpen(open)
    onOpenChange?.(open)
  }

  const confirm = async () => {
    if (isRunning.current) return
    isRunning.current = true
    setPending(true)
    setError(null)
    let failure: string | null = null
    try {
      await onConfirm()
    } catch (thrown) {
      failure = errorText(thrown, fallbackError)
    }
    isRunning.current = false
    setPending(false)
    if (failure === null) setOpen(false)
    else setError(failure)
  }

  return (
    <AlertDialog
      open={givenOpen ?? ownOpen}
      onOpenChange={setOpen}
      // Here, since whoever gives `open` opens the dialog without asking it.
      onOpenChangeComplete={(open) => !open && setError(null)}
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
