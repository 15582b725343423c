import { acceptedBy, areDistinct, httpsUrl, identifier, numberFormat, text, tone, z } from '../schema.ts'
import { isRecordValue, recordFieldTypes, type RecordValue } from './cards/record-values.ts'
import { listHead } from './cards/records.ts'
import { chosenInOrder } from './chosen-in-order.ts'

// Null is a value here, so a missing one has to be told apart.
const recordValue = z.custom<RecordValue>((value) => value !== undefined)

const fieldChange = z
  .object({
    field: text(60),
    type: z.enum(recordFieldTypes).optional(),
    unit: numberFormat.optional(),
    before: recordValue,
    after: recordValue,
  })
  .refine(({ type = 'text', unit, before, after }) => {
    return (unit === undefined || type === 'number') && isRecordValue(before, type) && isRecordValue(after, type)
  })
export type FieldChange = z.infer<typeof fieldChange>

const changesItem = z
  .object({
    id: text(200),
    title: text(200),
    url: httpsUrl.optional(),
    changes: z.array(fieldChange).min(1).max(12).optional(),
    statement: z
      .object({ language: z.enum(['sql', 'yaml', 'json', 'text']), text: text(4000), effect: text(300) })
      .optional(),
    included: z.boolean().optional(),
    irreversible: z.object({ what_is_lost: text(300) }).optional(),
    flag: z.object({ text: text(120), tone }).optional(),
  })
  .refine(({ changes, statement }) => (changes === undefined) !== (statement === undefined))
export type ChangesItem = z.infer<typeof changesItem>

const changesSpec = z.object({
  ...listHead,
  kind: z.literal('changes'),
  verb: text(40),
  untouched: text(300).optional(),
  revision: text(200).optional(),
  apply: z.object({ id: identifier, label: text(40), kind: z.literal('write'), tool: text(100), as: text(120) }),
  items: z
    .array(changesItem)
    .min(1)
    .max(50)
    .refine((items) => areDistinct(items.map(({ id }) => id))),
})
/** Writes that an agent proposes, for the user to approve item by item. */
export type ChangesSpec = z.infer<typeof changesSpec>

export function validateChangesSpec(value: unknown): ChangesSpec | null {
  return acceptedBy(changesSpec, value)
}

/** The chosen item ids in the order of the spec, or null when the answer is not allowed. */
export function changesSelection(
  chosen: unknown,
  spec: ChangesSpec,
  actionId: string | null,
  confirmed: boolean,
): string[] | null {
  const ids = chosenInOrder(
    chosen,
    spec.items.map(({ id }) => id),
  )
  if (!ids) return null
  const isAllowed = confirmed ? actionId === spec.apply.id && ids.length > 0 : actionId === null && ids.length === 0
  return isAllowed ? ids : null
}
