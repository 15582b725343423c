import { isObject } from '../checks.ts'
import { acceptedBy, areDistinct, identifier, inferenceList, text, z } from '../schema.ts'
import { cardHead } from './cards/head.ts'
import { formField, type FormValues, isFormValue } from './form-field.ts'
import { fitsJsonSize } from './json-size.ts'

const formItem = z.strictObject({
  id: identifier,
  values: z.custom<FormValues>(isObject),
  excluded: z.boolean().optional(),
  inference: inferenceList.optional(),
})
export type FormItem = z.infer<typeof formItem>

const { source, heading, subheading, inference, footnote } = cardHead

const formShape = z.strictObject({
  source,
  heading,
  subheading,
  inference,
  footnote,
  kind: z.literal('form'),
  mode: z.literal('write'),
  fields: z
    .array(formField)
    .min(1)
    .max(12)
    .refine((fields) => areDistinct(fields.map(({ key }) => key))),
  noun: z.strictObject({ one: text(60), many: text(60) }).optional(),
  submit: z.strictObject({
    id: identifier,
    label: text(40),
    kind: z.literal('write'),
    tool: text(100),
    as: text(120),
    done: text(60).optional(),
  }),
  secondary: z
    .array(z.strictObject({ id: identifier, label: text(40), kind: z.literal('dismiss') }))
    .max(1)
    .optional(),
  items: z
    .array(formItem)
    .min(1)
    .max(20)
    .refine((items) => areDistinct(items.map(({ id }) => id)))
    .optional(),
})
/** What an agent is about to write with a tool, for the user to check and complete. */
export type FormSpec = z.infer<typeof formShape>

const formSpec = formShape
  .refine(({ submit, secondary = [] }) => secondary.every(({ id }) => id !== submit.id))
  .refine(({ submit, noun }) => [submit.label, submit.done ?? ''].every((label) => isFormLabel(label, noun)))
  .refine((spec) => !spec.items || describesItems(spec))
  .refine((spec) => fitsJsonSize(unchangedAnswer(spec), 5120))

/** A label may count what is sent: "{n}" stands for the number and "{noun}" for the word after it. */
function isFormLabel(label: string, noun: FormSpec['noun']): boolean {
  const rest = label.replaceAll(/\{(?:n|noun)\}/g, '')
  return !/\{.*\}/s.test(rest) && (!label.includes('{noun}') || (label.includes('{n}') && noun !== undefined))
}

function describesItems({ noun, fields, items = [] }: FormSpec): boolean {
  const byKey = new Map(fields.map((field) => [field.key, field]))
  return (
    noun !== undefined &&
    fields[0]?.type === 'text' &&
    fields.every(({ value }) => value === undefined) &&
    items.every(({ values }) =>
      Object.entries(values).every(([key, value]) => {
        const field = byKey.get(key)
        return field !== undefined && isFormValue(value, field)
      }),
    )
  )
}

/** A form whose own values already make too long an answer could never be sent. */
function unchangedAnswer({ fields, submit, items }: FormSpec) {
  const answer = { confirmed: true, action: submit.id, choices: (items ?? []).map(({ id }) => id) }
  if (!items) return { ...answer, values: Object.fromEntries(fields.map(({ key, value }) => [key, value ?? null])) }
  const valuesOf = ({ values }: FormItem) =>
    Object.fromEntries(fields.map(({ key }) => [key, Object.hasOwn(values, key) ? values[key] : null]))
  return { ...answer, items: items.map((item) => ({ id: item.id, values: valuesOf(item) })) }
}

export function validateFormSpec(value: unknown): FormSpec | null {
  return acceptedBy(formSpec, value)
}
