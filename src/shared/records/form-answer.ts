import { hasOnlyMembers, isAnyText, isBoundedList, isObject, isText } from '../checks.ts'
import { type FormValue, type FormValues, isEmptyFormValue, isFormValue } from './form-field.ts'
import type { FormSpec } from './form-spec.ts'
import { chosenInOrder } from './chosen-in-order.ts'

export type FormAnswer =
  | { confirmed: false; choices: [] }
  | { confirmed: true; action: string; choices: []; values: FormValues }
  | { confirmed: true; action: string; choices: string[]; items: { id: string; values: FormValues }[] }

/** One valid value for every field, or null. */
function completeValues(received: unknown, { fields }: FormSpec): FormValues | null {
  if (!isObject(received) || Object.keys(received).length !== fields.length) return null
  const values: [string, FormValue][] = []
  for (const field of fields) {
    const value = Object.hasOwn(received, field.key) ? received[field.key] : undefined
    if (!isFormValue(value, field) || (field.required && isEmptyFormValue(value))) return null
    values.push([field.key, value])
  }
  return Object.fromEntries(values)
}

/** The answer to a form, rebuilt, or null when the form does not allow it. It serves before sending and on reading. */
export function normalizeFormAnswer(answer: unknown, spec: FormSpec): FormAnswer | null {
  if (!isObject(answer) || !Array.isArray(answer.choices)) return null
  const { confirmed, action, choices } = answer
  if (confirmed === false) {
    return hasOnlyMembers(answer, ['confirmed', 'choices']) && choices.length === 0 ? { confirmed, choices: [] } : null
  }
  if (confirmed !== true || action !== spec.submit.id) return null
  if (!spec.items) {
    const values = completeValues(answer.values, spec)
    const fits = hasOnlyMembers(answer, ['confirmed', 'action', 'choices', 'values']) && choices.length === 0
    return fits && values ? { confirmed, action, choices: [], values } : null
  }
  if (!hasOnlyMembers(answer, ['confirmed', 'action', 'choices', 'items'])) return null
  const ids = chosenInOrder(
    choices,
    spec.items.map(({ id }) => id),
  )
  if (!ids?.length || !ids.every((id, index) => id === choices[index])) return null
  if (!isBoundedList(answer.items, ids.length, isObject) || answer.items.length !== ids.length) return null
  const items = answer.items.flatMap((item, index) => {
    const values = item.id === ids[index] && hasOnlyMembers(item, ['id', 'values']) && completeValues(item.values, spec)
    return values ? [{ id: item.id as string, values }] : []
  })
  return items.length === ids.length ? { confirmed, action, choices: ids, items } : null
}

const isMessage = (value: unknown): value is string => isText(value, 200)

/** What the service found wrong with an answer it refused, by the path of the field. */
export function formFieldErrors(body: unknown): Record<string, string[]> | null {
  const errors = isObject(body) ? body.field_errors : null
  if (!isObject(errors)) return null
  const entries = Object.entries(errors)
  const isUsable =
    entries.length >= 1 &&
    entries.length <= 400 &&
    entries.every(
      ([name, messages]) => isAnyText(name, 200) && isBoundedList(messages, 3, isMessage) && messages.length > 0,
    )
  return isUsable ? (errors as Record<string, string[]>) : null
}
