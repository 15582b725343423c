import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { FieldErrors } from '#shared/api-error.ts'
import type { JsonObject } from '#shared/checks.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { parseJsonObject, type RunLimitsDraft } from './change-bodies.ts'
import type { ChangeResult } from './control.ts'
import { fieldError, RunLimitsFields } from './run-limits.tsx'
import { InputsField } from './trigger-parts.tsx'

interface RunDraft {
  readonly input: string
  readonly limits: RunLimitsDraft
}

export interface TriggerEditorProps {
  label: string
  title: string
  note: string
  inputsLabel: string
  saveLabel: string
  cancelLabel: string
  draft: RunDraft
  errors: FieldErrors | null
  busy: boolean
  change: (change: Partial<RunDraft>) => void
  forget: () => void
  onSave: (input: JsonObject) => Promise<ChangeResult>
  onCancel: () => void
  children: ReactNode
}

/** The form of a trigger. After what is its own comes what each run gets, and how far it may go. */
export function TriggerEditor(props: TriggerEditorProps) {
  const { label, title, note, draft, errors, busy, change, forget, onSave, onCancel, children } = props
  const [inputError, setInputError] = useState<string>()
  const form = useRef<HTMLFormElement>(null)
  useEffect(() => {
    const section = form.current?.closest<HTMLElement>('section[tabindex]')
    form.current?.querySelector<HTMLElement>('input:not([type=radio]), :checked, textarea')?.focus()
    return () => {
      // The button that opened the editor is another one by then, so the keyboard goes on from the section.
      requestAnimationFrame(() => {
        if (document.activeElement === document.body) section?.focus({ preventScroll: true })
      })
    }
  }, [])
  const save = async () => {
    if (busy) return
    const input = parseJsonObject(draft.input, 'Enter a valid JSON object.')
    setInputError('error' in input ? input.error : undefined)
    if ('value' in input && (await onSave(input.value)).ok) forget()
  }
  return (
    <form
      ref={form}
      aria-label={label}
      className="flex flex-col gap-4 rounded-popup border border-line-soft p-3"
      onSubmit={(event) => {
        event.preventDefault()
        void save()
      }}
    >
      <div>
        <Text as="h4" weight="medium">
          {title}
        </Text>
        <Text as="p" size="sm" tone="muted">
          {note}
        </Text>
      </div>
      {children}
      <InputsField
        label={props.inputsLabel}
        error={inputError ?? fieldError(errors, 'input') ?? fieldError(errors, 'args')}
        value={draft.input}
        disabled={busy}
        onChange={(input) => change({ input })}
      />
      <RunLimitsFields
        limits={draft.limits}
        errors={errors}
        disabled={busy}
        onChange={(limits) => change({ limits })}
      />
      <div className="flex flex-wrap justify-end gap-2">
        <Button
          variant="ghost"
          disabled={busy}
          focusableWhenDisabled
          onClick={() => {
            forget()
            onCancel()
          }}
        >
          {props.cancelLabel}
        </Button>
        <Button type="submit" variant="primary" disabled={busy} focusableWhenDisabled>
          {busy ? 'Saving…' : props.saveLabel}
        </Button>
      </div>
    </form>
  )
}
