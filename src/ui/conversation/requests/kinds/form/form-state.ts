import { dequal } from 'dequal/lite'
import { isObject } from '#shared/checks.ts'
import { type FormField, type FormValue, type FormValues, isFormValue } from '#shared/records/form-field.ts'
import type { FormSpec } from '#shared/records/form-spec.ts'
import type { InteractionAnswer } from '#shared/records/interaction-response.ts'
import { createSnapshotStore, type SnapshotStore } from '#shared/snapshot-store.ts'
import { type FieldState, isTextField, pathOf, startField, valueOf, valueToSend } from './form-model.ts'

/** What is being filled in. Each field has a store of its own, so that a letter concerns no other. */
export type FormState = ReadonlyMap<string, SnapshotStore<FieldState>>

type Draft = Pick<InteractionAnswer, 'values' | 'items'> | null

/** The fields of the form, or those of each of its items. */
function eachField(form: FormSpec, visit: (path: string, field: FormField, itemId: string | null) => void): void {
  for (const itemId of form.items?.map(({ id }) => id) ?? [null])
    for (const field of form.fields) visit(pathOf(itemId, field.key), field, itemId)
}

function valuesFor(form: FormSpec, itemId: string | null, draft: Draft): FormValues | undefined {
  if (itemId === null) return draft?.values
  const drafted = draft?.items?.find(({ id }) => id === itemId)
  return (drafted ?? form.items?.find(({ id }) => id === itemId))?.values
}

export function createFormState(form: FormSpec, draft: Draft): FormState {
  const state = new Map<string, SnapshotStore<FieldState>>()
  eachField(form, (path, field, itemId) => {
    const values = valuesFor(form, itemId, draft)
    const value = values ? valueOf(values, field.key) : (field.value ?? null)
    state.set(path, createSnapshotStore(startField(field, value)))
  })
  return state
}

/** Goes on with what was typed when the agent has changed its form. Picks from other options than before are gone. */
export function carryOver(state: FormState, before: FormSpec, after: FormSpec): FormState {
  const next = createFormState(after, null)
  eachField(after, (path, field) => {
    const typed = state.get(path)?.getSnapshot()
    const earlier = before.fields.find(({ key }) => key === field.key)
    if (!typed?.isEdited || earlier?.type !== field.type) return
    if (isTextField(field) || dequal(earlier.options, field.options)) next.get(path)?.set(typed)
  })
  return next
}

/** What the person has changed, by field. */
export function editedValues(form: FormSpec, state: FormState): FormValues {
  const edited: FormValues = {}
  eachField(form, (path, field) => {
    const typed = state.get(path)?.getSnapshot()
    if (typed?.isEdited) edited[path] = valueToSend(field, typed)
  })
  return edited
}

/** Fills in what was kept of that. Unless the agent still asks the very `same`, only text stays. */
export function fillIn(form: FormSpec, state: FormState, kept: unknown, same: boolean): FormState {
  if (!isObject(kept)) return state
  eachField(form, (path, field) => {
    const value = Object.hasOwn(kept, path) ? kept[path] : undefined
    const fits = isTextField(field)
      ? typeof value === 'string'
      : same && value !== undefined && isFormValue(value, field)
    if (fits) state.get(path)?.set({ ...startField(field, value as FormValue), isEdited: true })
  })
  return state
}

/** Exactly what the form shows. */
export function collectValues(form: FormSpec, state: FormState, itemId: string | null): FormValues {
  return Object.fromEntries(
    form.fields.map((field) => {
      const typed = state.get(pathOf(itemId, field.key))
      return [field.key, typed ? valueToSend(field, typed.getSnapshot()) : null]
    }),
  )
}

/** The first field that holds half a number. */
export function unfinishedField(form: FormSpec, state: FormState, keptItems: readonly string[]): FormField | null {
  const itemIds = form.items ? keptItems : [null]
  return (
    form.fields.find(({ key }) => itemIds.some((id) => state.get(pathOf(id, key))?.getSnapshot().isUnfinished)) ?? null
  )
}
