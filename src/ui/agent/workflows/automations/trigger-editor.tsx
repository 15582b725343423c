import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { FieldErrors } from '#shared/api-error.ts'
import type { JsonObject } from '#shared/checks.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { Automation } from '#ui/state/api/workflow-records.ts'
import { isSaved, parseJsonObject, type RunLimitsDraft, type TriggerChange } from './change-bodies.ts'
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
  automation: Automation
  isNew: boolean
  draft: RunDraft
  errors: FieldErrors | null
  busy: boolean
  change: (change: Partial<RunDraft>) => void
  forget: () => void
  /** What is to be saved, with these inputs. */
  changeWith: (input: JsonObject) => TriggerChange
  onSave: (change: TriggerChange) => Promise<ChangeResult>
  onCancel: () => void
  children: ReactNode
}

/** The form of a trigger. After what is its own comes what each run gets, and how far it may go. */
export function TriggerEditor(props: TriggerEditorProps) {
  const { label, title, note, draft, errors, busy, change, forget, changeWith, onSave, onCancel, children } = props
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
  /** Its saving was never answered, perhaps before a restart. The next one begins anew. */
  const forgetSaved = useEffectEvent(() => {
    const input = parseJsonObject(draft.input, '')
    if (props.isNew && 'value' in input && isSaved(props.automation, changeWith(input.value))) forget()
  })
  useEffect(() => forgetSaved(), [])
  const save = async () => {
    if (busy) return
    const input = parseJsonObject(draft.input, 'Enter a valid JSON object.')
    setInputError('error' in input ? input.error : undefined)
    if ('value' in input && (await onSave(changeWith(input.value))).ok) forget()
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
