import { type ReactElement, useId, useRef, useState } from 'react'
import { isBlank } from '#shared/checks.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button, type ButtonProps } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import {
  Dialog,
  DialogBody,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from '#ui/base/kit/dialog.tsx'
import { Label } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'

interface RequestDialogProps {
  title: string
  description: string
  trigger: ReactElement
  /** Of the last request. */
  error: string | null
  disabled: boolean
  /** True when it was done. */
  onConfirm: () => Promise<boolean | undefined>
  confirm: Pick<ButtonProps, 'variant'> & { readonly label: string; readonly pendingLabel: string }
}

/** Asks before something is done with a thread on a computer, and stays open when that fails. */
export function RequestDialog({
  title,
  description,
  trigger,
  error,
  disabled,
  onConfirm,
  confirm,
}: RequestDialogProps) {
  const [isOpen, setIsOpen] = useState(false)
  const { pending, run } = useAction()
  const confirmOnce = () => run(async () => (await onConfirm()) && setIsOpen(false))
  return (
    <Dialog open={isOpen} onOpenChange={setIsOpen}>
      <DialogTrigger render={trigger} />
      <DialogContent size="sm">
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        {error !== null && (
          <DialogBody>
            <Callout tone="danger" description={error} />
          </DialogBody>
        )}
        <DialogFooter>
          <DialogClose render={<Button variant="outline">{pending ? 'Close' : 'Cancel'}</Button>} />
          <Button
            variant={confirm.variant}
            disabled={disabled && !pending}
            busy={pending}
            onClick={() => void confirmOnce()}
          >
            {pending ? confirm.pendingLabel : confirm.label}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

interface RenameDialogProps {
  name: string
  program: string
  trigger: ReactElement
  error: string | null
  disabled: boolean
  onRename: (name: string) => Promise<boolean | undefined>
  /** Looks again at what became of the last rename. */
  onCheck: () => Promise<boolean | undefined>
}

export function RenameDialog({ name, program, trigger, error, disabled, onRename, onCheck }: RenameDialogProps) {
  const [isOpen, setIsOpen] = useState(false)
  const [typed, setTyped] = useState(name)
  const [saved, setSaved] = useState(name)
  const requested = useRef(name)
  const fieldId = useId()
  const close = () => {
    const sent = requested.current
    setSaved(sent)
    // The spaces around it were not sent, and the field would keep this name for good.
    setTyped((text) => (text.trim() === sent ? sent : text))
    setIsOpen(false)
  }
  const { pending, run } = useAction()
  const checking = useAction()
  const rename = () =>
    run(async () => {
      requested.current = typed.trim()
      if (await onRename(requested.current)) close()
    })
  const check = () => checking.run(async () => (await onCheck()) && close())
  return (
    <Dialog
      open={isOpen}
      onOpenChange={(next) => {
        // What was typed and not saved stays.
        if (next && typed === saved) {
          setTyped(name)
          setSaved(name)
        }
        setIsOpen(next)
      }}
    >
      <DialogTrigger render={trigger} />
      <DialogContent size="sm">
        <form
          className="contents"
          onSubmit={(event) => {
            event.preventDefault()
            if (!disabled && !isBlank(typed)) void rename()
          }}
        >
          <DialogHeader>
            <DialogTitle>Rename thread</DialogTitle>
            <DialogDescription>Changes the name in {program} on this computer.</DialogDescription>
          </DialogHeader>
          <DialogBody className="flex flex-col gap-2">
            {error !== null && <Callout tone="danger" description={error} />}
            <Label htmlFor={fieldId}>Name</Label>
            <Input id={fieldId} required autoFocus value={typed} onValueChange={setTyped} />
          </DialogBody>
          <DialogFooter>
            <DialogClose
              render={
                <Button type="button" variant="outline">
                  {pending || error !== null ? 'Close' : 'Cancel'}
                </Button>
              }
            />
            {error !== null && (
              <Button type="button" variant="outline" disabled={pending} onClick={() => void check()}>
                Check same request
              </Button>
            )}
            <Button type="submit" variant="primary" disabled={disabled && !pending} busy={pending}>
              {pending ? 'Renaming…' : 'Rename'}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
