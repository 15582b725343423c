import { type FormEvent, useState } from 'react'
import { isBlank } from '#shared/checks.ts'
import type { InferenceConnection } from '#shared/local-agents/records.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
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
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { type LocalAgentClient, tell } from '#ui/state/local-agents/client.ts'

export interface KeyDialogProps {
  client: LocalAgentClient
  connection: InferenceConnection
}

/** Replaces the provider key of one connection. What was typed is never shown again. */
export function UpdateProviderKeyDialog({ client, connection: { id, model } }: KeyDialogProps) {
  const [isOpen, setIsOpen] = useState(false)
  const [key, setKey] = useState('')
  const { pending, error, clearError, run } = useAction()
  const show = (next: boolean) => {
    if (pending) return
    setIsOpen(next)
    setKey('')
    clearError()
  }
  async function save(event: FormEvent) {
    event.preventDefault()
    // The settings around the dialog are a form too.
    event.stopPropagation()
    if (isBlank(key)) return
    const isSaved = await run(() => tell(client, 'unlockInference', { id, key: key.trim() }), 'The key was not saved.')
    if (!isSaved) return
    setKey('')
    setIsOpen(false)
  }
  return (
    <Dialog open={isOpen} onOpenChange={show}>
      <DialogTrigger
        render={
          <Button variant="ghost" size="compact">
            Update provider key
          </Button>
        }
      />
      <DialogContent size="sm" showClose={!pending} data-sensitive>
        <form onSubmit={(event) => void save(event)} className="flex min-h-0 flex-col">
          <DialogHeader>
            <DialogTitle>Update provider key</DialogTitle>
            <DialogDescription>
              Local agents using {model} will use the new key for their next provider request.
            </DialogDescription>
          </DialogHeader>
          <DialogBody>
            <Field label="New provider API key" error={error}>
              <Input
                type="password"
                autoComplete="off"
                autoFocus
                value={key}
                disabled={pending}
                onValueChange={setKey}
              />
            </Field>
          </DialogBody>
          <DialogFooter>
            <DialogClose
              render={
                <Button variant="outline" disabled={pending}>
                  Cancel
                </Button>
              }
            />
            <Button type="submit" variant="primary" busy={pending} disabled={isBlank(key)}>
              Save key
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
