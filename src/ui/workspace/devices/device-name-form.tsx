import { useState } from 'react'
import { TavApiError } from '#shared/api-error.ts'
import type { Action } from '#ui/base/common/use-action.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'

const failure = 'Could not rename this computer. Your name has been kept; try again.'

export interface DeviceNameFormProps {
  name: string
  /** It outlives the form, which goes with the old name. */
  action: Action
  onRename: (name: string) => Promise<unknown>
  onClose: () => void
}

export function DeviceNameForm({ name, action: { pending, error, run }, onRename, onClose }: DeviceNameFormProps) {
  const [draft, setDraft] = useState(name)

  async function save(): Promise<void> {
    const isSaved = await run(async () => {
      try {
        await onRename(draft)
      } catch (thrown) {
        const refusals = thrown instanceof TavApiError ? thrown.errors?.name : undefined
        throw new Error(refusals?.join('. ') ?? failure)
      }
    }, failure)
    if (isSaved) onClose()
  }

  return (
    <form
      className="flex min-w-0 flex-1 flex-col gap-2"
      onSubmit={(event) => {
        event.preventDefault()
        void save()
      }}
    >
      <Field label="Computer name" error={error}>
        <Input
          required
          maxLength={100}
          autoFocus
          // Disabled, it would lose the focus.
          readOnly={pending}
          value={draft}
          onChange={(event) => setDraft(event.currentTarget.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Escape') return
            event.stopPropagation()
            if (!pending) onClose()
          }}
        />
      </Field>
      <div className="flex justify-end gap-2">
        <Button variant="ghost" size="compact" disabled={pending} focusableWhenDisabled onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" size="compact" busy={pending}>
          {pending ? 'Saving…' : 'Save name'}
        </Button>
      </div>
    </form>
  )
}
