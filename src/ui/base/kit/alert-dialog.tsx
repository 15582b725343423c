import { AlertDialog as HeadlessAlertDialog } from '@base-ui/react/alert-dialog'
import { DialogContent, type DialogContentProps } from './dialog.tsx'

export {
  DialogBody as AlertDialogBody,
  DialogDescription as AlertDialogDescription,
  DialogFooter as AlertDialogFooter,
  DialogHeader as AlertDialogHeader,
  DialogTitle as AlertDialogTitle,
} from './dialog-parts.tsx'

/** A dialog that asks for an answer: a press outside does not close it. */
export const AlertDialog = HeadlessAlertDialog.Root
export const AlertDialogTrigger = HeadlessAlertDialog.Trigger
export const AlertDialogClose = HeadlessAlertDialog.Close

export function AlertDialogContent({ size = 'sm', showClose = false, ...props }: DialogContentProps) {
  return <DialogContent size={size} showClose={showClose} {...props} />
}
