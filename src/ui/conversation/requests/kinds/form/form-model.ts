import { isAnyText, isNumberFormat, jsonBytes, type NumberFormat } from '#shared/checks.ts'
import type { FormField, FormOption, FormValue, FormValues, PersonValue } from '#shared/records/form-field.ts'
import type { FormSpec } from '#shared/records/form-spec.ts'
import type { InteractionAnswer } from '#shared/records/interaction-response.ts'
import { formatUnitValue } from '../../../cards/format/numbers.ts'
import { isZoned } from './form-dates.ts'

export type FieldEditor =
  | 'text'
  | 'area'
  | 'markdown'
  | 'number'
  | 'date'
  | 'datetime'
  | 'switch'
  | 'chips'
  | 'cards'
  | 'segmented'
  | 'menu'
  | 'checklist'
  | 'search'

/** How a field is filled in. */
export function formFieldPresentation({ type, options = [], options_source }: FormField): FieldEditor {
  switch (type) {
    case 'choice':
    case 'person': {
      if (options_source || options.length > 12) return 'search'
      if (options.length === 0) return 'text'
      const explains = ({ consequence, disabled_reason, description = '' }: FormOption) =>
        consequence !== undefined || disabled_reason !== undefined || !isAnyText(description, 40)
      if (options.length <= 5 && options.some(explains)) return 'cards'
      return options.length <= 4 && options.every(({ label }) => isAnyText(label, 14)) ? 'segmented' : 'menu'
    }
    case 'multichoice':
      return options.length > 12 ? 'search' : 'checklist'
    case 'longtext':
      return 'area'
    case 'boolean':
      return 'switch'
    case 'labels':
      return 'chips'
    default:
      return type
  }
}

export const isPerson = (value: FormValue): value is PersonValue =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The value of the option that is picked. */
export function pickedOption(value: FormValue): string | null {
  if (isPerson(value)) return value.id ?? value.person
  return typeof value === 'string' ? value : null
}

/** A person that was named before stands among those who are offered. */
export function optionsOf({ type, options = [] }: FormField, value: FormValue): readonly FormOption[] {
  if (type !== 'person' || !isPerson(value)) return options
  const id = value.id ?? value.person
  return options.some((option) => option.value === id) ? options : [{ value: id, label: value.person }, ...options]
}

export const unitOf = ({ unit }: FormField): NumberFormat | undefined => (isNumberFormat(unit) ? unit : undefined)

/** "0% to 15%" */
export function numberRangeText(field: FormField): string | null {
  const { min, max } = field
  const write = (value: number) => formatUnitValue(value, unitOf(field))
  if (min !== undefined && max !== undefined) return `${write(min)} to ${write(max)}`
  if (min !== undefined) return `at least ${write(min)}`
  return max === undefined ? null : `at most ${write(max)}`
}

export function formSubmitLabel({ submit, noun }: FormSpec, count: number): string {
  const word = noun ? (count === 1 ? noun.one : noun.many) : ''
  return submit.label
    .replaceAll('{n}', String(count))
    .replaceAll('{noun}', () => word)
    .trim()
}

/** What somebody typed in one field, beside the value that comes of it. */
export interface FieldState {
  readonly value: FormValue
  /** An answer that is no option. */
  readonly other: string
  /** A number as it is typed, a search, or the next label. */
  readonly typed: string
  /** What is typed is no number yet. */
  readonly isUnfinished: boolean
  readonly isEdited: boolean
  /** A time that means a moment, and not what some clock shows. */
  readonly isMoment: boolean
}

const textTypes: readonly FormField['type'][] = ['text', 'longtext', 'markdown']
export const isTextField = ({ type }: FormField): boolean => textTypes.includes(type)

export function startField(field: FormField, value: FormValue): FieldState {
  const isOther =
    field.type === 'choice' && typeof value === 'string' && !field.options?.some((option) => option.value === value)
  return {
    value,
    other: isOther ? value : '',
    typed: typeof value === 'number' ? String(value) : '',
    isUnfinished: false,
    isEdited: false,
    isMoment: field.type === 'datetime' && typeof value === 'string' && isZoned(value),
  }
}

/** The value as it is sent: what is typed beside the options counts as well. */
export function valueToSend(field: FormField, { value, other }: FieldState): FormValue {
  const free = other.trim()
  if (field.type === 'multichoice') {
    const list = Array.isArray(value) ? value : []
    return free && !list.includes(free) ? [...list, free] : value
  }
  if (field.type === 'choice' && free) return free
  if (isPerson(value)) return { ...value, person: value.person.trim() }
  if (value === '' || (isTextField(field) && value === null)) return isTextField(field) ? '' : null
  return value
}

export const maxFormAnswerBytes = 7680

export function isTooLong(answer: InteractionAnswer): boolean {
  return jsonBytes(answer) > maxFormAnswerBytes
}

export const pathOf = (itemId: string | null, key: string): string => (itemId === null ? key : `${itemId}/${key}`)

/** The values of an item by field, with null for what is missing. */
export const valueOf = (values: FormValues | undefined, key: string): FormValue =>
  values && Object.hasOwn(values, key) ? (values[key] ?? null) : null
