import type { FieldErrors } from '#shared/api-error.ts'
import type { FormSpec } from '#shared/records/form-spec.ts'
import { withoutEnd } from '../../../cards/format/words.ts'
import { itemTitle } from './form-item-row.tsx'
import { pathOf } from './form-model.ts'
import { collectValues, type FormState } from './form-state.ts'

/** Names the first thing to mend, and how many more there are. */
export function FormErrorSummary({ form, state, errors }: { form: FormSpec; state: FormState; errors: FieldErrors }) {
  const items = form.items ?? [null]
  const found = items.flatMap((item) =>
    form.fields.flatMap((field) => {
      const messages = errors[pathOf(item?.id ?? null, field.key)]
      return messages ? [{ item, text: withoutEnd(`${field.label} ${messages.join(' ')}`) }] : []
    }),
  )
  const [first, ...rest] = found
  if (!first) return <b>{Object.values(errors).flat()[0]}</b>
  const title = first.item && itemTitle(form, first.item, collectValues(form, state, first.item.id))
  return (
    <>
      <b>
        {first.text}
        {title && ` for “${title}”`}.
      </b>
      {rest.length > 0 && ` ${rest.length} more marked below.`} Fix it, then send again.
    </>
  )
}
