import { isAnyText, isBoundedList, isCalendarDate, isFiniteNumber, isText, isTimestamp } from '../checks.ts'
import {
  acceptedBy,
  anyText,
  areDistinct,
  count,
  finiteNumber,
  identifier,
  integerBetween,
  text,
  z,
} from '../schema.ts'

export const formFieldTypes = [
  'text',
  'longtext',
  'markdown',
  'choice',
  'multichoice',
  'number',
  'date',
  'datetime',
  'person',
  'labels',
  'boolean',
] as const
export type FormFieldType = (typeof formFieldTypes)[number]

const personValue = z.strictObject({ person: text(120), id: anyText(200).optional() })
export type PersonValue = z.infer<typeof personValue>
export type FormValue = string | number | boolean | string[] | PersonValue | null
export type FormValues = Record<string, FormValue>

const option = z.strictObject({
  value: text(100),
  label: text(80),
  description: text(300).optional(),
  consequence: text(300).optional(),
  recommended: z.boolean().optional(),
  disabled_reason: text(200).optional(),
})
export type FormOption = z.infer<typeof option>

const fieldShape = z.strictObject({
  key: identifier,
  label: text(60),
  type: z.enum(formFieldTypes),
  options: z.array(option).max(50).optional(),
  value: z.custom<FormValue>().optional(),
  required: z.boolean().optional(),
  help: text(200).optional(),
  unit: z.unknown().optional(),
  min: finiteNumber.optional(),
  max: finiteNumber.optional(),
  max_length: integerBetween(1, 4000).optional(),
  allow_other: z.boolean().optional(),
  options_source: z.strictObject({ tool: text(100), total: count }).optional(),
})
export type FormField = z.infer<typeof fieldShape>

const memberTypes: { [Member in keyof FormField]?: readonly FormFieldType[] } = {
  options: ['choice', 'multichoice', 'person'],
  unit: ['number'],
  min: ['number'],
  max: ['number'],
  max_length: ['text', 'longtext', 'markdown'],
  allow_other: ['choice', 'multichoice'],
  options_source: ['person'],
}

export const formField = fieldShape
  .refine((field) =>
    Object.entries(memberTypes).every(
      ([member, types]) => field[member as keyof FormField] === undefined || types.includes(field.type),
    ),
  )
  .refine(({ type, options = [] }) => {
    return (
      areDistinct(options.map(({ value }) => value)) &&
      options.filter(({ recommended }) => recommended).length <= 1 &&
      (options.length > 0 || (type !== 'choice' && type !== 'multichoice'))
    )
  })
  .refine(({ min, max }) => min === undefined || max === undefined || min <= max)
  .refine(({ type, max_length }) => max_length === undefined || max_length <= (defaultMaxLength(type) ?? 0))
  .refine((field) => field.value === undefined || isFormValue(field.value, field))

function defaultMaxLength(type: FormFieldType): number | null {
  if (type === 'text') return 500
  return type === 'longtext' || type === 'markdown' ? 4000 : null
}

/** The most code points that a text field holds, or null for a field without such a limit. */
export function formFieldMaxLength({ type, max_length }: Pick<FormField, 'type' | 'max_length'>): number | null {
  return max_length ?? defaultMaxLength(type)
}

function isLocalDateTime(value: unknown): boolean {
  return (
    typeof value === 'string' &&
    /^[\d-]{10}T(?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d)?$/.test(value) &&
    isCalendarDate(value.slice(0, 10))
  )
}

export function isFormValue(value: unknown, field: FormField): value is FormValue {
  if (value === null) return true
  const isOption = (chosen: unknown): chosen is string =>
    (field.options ?? []).some((option) => option.value === chosen) ||
    (field.allow_other === true && isText(chosen, 200))
  switch (field.type) {
    case 'text':
    case 'longtext':
    case 'markdown':
      return isAnyText(value, formFieldMaxLength(field) ?? 0)
    case 'choice':
      return isOption(value)
    case 'multichoice':
      return isBoundedList(value, 50, isOption) && areDistinct(value)
    case 'labels':
      return isBoundedList(value, 20, (label): label is string => isText(label, 60)) && areDistinct(value)
    case 'number':
      return isFiniteNumber(value) && value >= (field.min ?? -Infinity) && value <= (field.max ?? Infinity)
    case 'date':
      return isCalendarDate(value)
    case 'datetime':
      return isLocalDateTime(value) || isTimestamp(value)
    case 'person':
      return acceptedBy(personValue, value) !== null
    case 'boolean':
      return typeof value === 'boolean'
  }
}

export function isEmptyFormValue(value: unknown): boolean {
  return value === undefined || value === null || value === '' || (Array.isArray(value) && value.length === 0)
}
