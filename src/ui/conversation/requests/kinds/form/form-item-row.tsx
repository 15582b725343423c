import { useMemo, useSyncExternalStore } from 'react'
import type { FieldErrors } from '#shared/api-error.ts'
import type { FormValue, FormValues } from '#shared/records/form-field.ts'
import type { FormItem, FormSpec } from '#shared/records/form-spec.ts'
import { CardInferenceList } from '../../../cards/frame/inference-list.tsx'
import { CardChoiceMark } from '../../../cards/kit/choices.tsx'
import { CardButton } from '../../../cards/kit/footer.tsx'
import { CardStatusGlyph } from '../../../cards/kit/status-glyph.tsx'
import { FormFieldRow } from './form-field-row.tsx'
import { pathOf, valueOf } from './form-model.ts'
import { collectValues, type FormState } from './form-state.ts'
import { formValueText } from './form-value.tsx'

/** What the first field says names the item. */
export function itemTitle({ fields }: FormSpec, { id, values }: FormItem, current: FormValues): string {
  const { key } = fields[0]!
  const text = (value: FormValue) => (typeof value === 'string' && value.trim() ? value : null)
  return text(valueOf(current, key)) ?? text(valueOf(values, key)) ?? id
}

/** The values of an item as they are typed. */
function useItemValues(form: FormSpec, state: FormState, itemId: string): FormValues {
  const store = useMemo(() => {
    const stores = form.fields.flatMap(({ key }) => state.get(pathOf(itemId, key)) ?? [])
    let last: readonly unknown[] = []
    let values: FormValues = {}
    return {
      subscribe(listener: () => void) {
        const ends = stores.map((one) => one.subscribe(listener))
        return () => ends.forEach((end) => end())
      },
      getSnapshot() {
        const next = stores.map((one) => one.getSnapshot())
        if (next.some((one, index) => one !== last[index])) {
          last = next
          values = collectValues(form, state, itemId)
        }
        return values
      },
    }
  }, [form, state, itemId])
  return useSyncExternalStore(store.subscribe, store.getSnapshot)
}

export interface FormItemRowProps {
  form: FormSpec
  item: FormItem
  state: FormState
  /** In place of what is typed: the values that were sent. */
  sent: FormValues | undefined
  isKept: boolean
  /** Null while the request is open. */
  outcome: 'sent' | 'unsent' | null
  isEnabled: boolean
  errors: FieldErrors | null
  isOpen: boolean
  onOpen: (isOpen: boolean) => void
  onEdit: () => void
}

/** One of several drafts: a line to read, and its fields when it is edited. */
export function FormItemRow({
  form,
  item,
  state,
  sent,
  isKept,
  outcome,
  isEnabled,
  errors,
  isOpen,
  onOpen,
  onEdit,
}: FormItemRowProps) {
  const typed = useItemValues(form, state, item.id)
  const values = sent ?? typed
  const title = itemTitle(form, item, values)
  const own = (key: string) => errors?.[pathOf(item.id, key)]
  const problems = form.fields.flatMap(({ key, label }) => {
    const messages = own(key)
    return messages ? [`${label} ${messages.join(' ')}`] : []
  })
  const isEditable = isKept && outcome === null && isEnabled
  // What cannot be opened has to be readable as it is.
  const isCut = isEditable || (!isKept && outcome === null)
  return (
    <li className="form-item" data-kept={isKept}>
      {outcome === null ? (
        <CardChoiceMark multiple value={item.id} label={title} />
      ) : (
        <CardStatusGlyph status={outcome === 'sent' ? 'ok' : 'skip'} />
      )}
      <div className="form-item-text">
        <b dir="auto">{title}</b>
        <p className={isCut ? 'card-cut card-muted' : 'whitespace-pre-line card-muted'}>
          {form.fields
            .slice(1)
            .map((field) => `${field.label} ${formValueText(field, valueOf(values, field.key), form.source.read_at)}`)
            .join(' · ')}
        </p>
        {problems.length > 0 && !isOpen && <p className="card-bad">{problems.join('; ')}</p>}
        <CardInferenceList items={item.inference} />
      </div>
      {isEditable ? (
        <CardButton
          size="sm"
          variant="quiet"
          aria-expanded={isOpen}
          aria-label={isOpen ? `Done editing ${title}` : `Edit ${title}`}
          onClick={() => onOpen(!isOpen)}
        >
          {isOpen ? 'Done' : 'Edit'}
        </CardButton>
      ) : (
        !isKept && <span className="card-quiet">{outcome === null ? 'Left out' : 'Left out; not sent'}</span>
      )}
      {isOpen && isEditable && (
        <div className="form-pane">
          {form.fields.map((field) => (
            <FormFieldRow
              key={field.key}
              field={field}
              store={state.get(pathOf(item.id, field.key))!}
              errors={own(field.key)}
              isEnabled={isEnabled}
              onEdit={onEdit}
            />
          ))}
        </div>
      )}
    </li>
  )
}
