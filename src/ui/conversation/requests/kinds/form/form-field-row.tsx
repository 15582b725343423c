import { memo, useId, useSyncExternalStore } from 'react'
import { type FormField, type FormValue, isEmptyFormValue } from '#shared/records/form-field.ts'
import type { SnapshotStore } from '#shared/snapshot-store.ts'
import { FormFieldEditor } from './field-editor.tsx'
import { type FieldState, formFieldPresentation, numberRangeText, valueToSend } from './form-model.ts'
import { FormValueView } from './form-value.tsx'

const labelled = ['text', 'area', 'markdown', 'number', 'date', 'datetime']

interface FormFieldRowProps {
  field: FormField
  store: SnapshotStore<FieldState>
  errors: readonly string[] | undefined
  isEnabled: boolean
  onEdit: () => void
}

/** One field that can be filled in. It renders by itself. */
export const FormFieldRow = memo(function FormFieldRow({ field, store, errors, isEnabled, onEdit }: FormFieldRowProps) {
  const id = useId()
  const state = useSyncExternalStore(store.subscribe, store.getSnapshot)
  const isEmpty = isEmptyFormValue(valueToSend(field, state))
  const hints = [
    field.required && isEmpty && 'Required',
    field.help,
    field.type === 'number' && numberRangeText(field),
  ].filter(Boolean)
  const label = (
    <>
      {field.label}
      {field.required && <span className="sr-only"> (required)</span>}
    </>
  )
  return (
    <div className="form-field">
      {labelled.includes(formFieldPresentation(field)) ? (
        <label id={`${id}-label`} htmlFor={id}>
          {label}
        </label>
      ) : (
        <span id={`${id}-label`} className="form-label">
          {label}
        </span>
      )}
      <div className="form-control">
        <FormFieldEditor
          field={field}
          state={state}
          change={(members) => {
            store.set({ ...store.getSnapshot(), isEdited: true, ...members })
            onEdit()
          }}
          isEnabled={isEnabled}
          isInvalid={errors !== undefined}
          id={id}
          labelId={`${id}-label`}
          describedBy={errors || hints.length > 0 ? `${id}-hints` : undefined}
        />
        <div id={`${id}-hints`} className="contents">
          {errors && (
            <p className="card-bad">
              {field.label} {errors.join(' ')}
            </p>
          )}
          {hints.length > 0 && <p className="form-help">{hints.join(' · ')}</p>}
        </div>
      </div>
    </div>
  )
})

/** One field as it was sent, or as the agent left it. */
export function FormReadRow({ field, value, readAt }: { field: FormField; value: FormValue; readAt: string }) {
  return (
    <div className="form-field form-read">
      <span className="form-label">{field.label}</span>
      <div>
        <FormValueView field={field} value={value} readAt={readAt} />
      </div>
    </div>
  )
}
