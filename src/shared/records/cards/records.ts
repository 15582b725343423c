import { isObject, type JsonObject } from '../../checks.ts'
import {
  acceptedBy,
  areDistinct,
  httpsUrl,
  identifier,
  integerBetween,
  nonNegativeNumber,
  numberFormat,
  openInferenceList,
  text,
  timestamp,
  tone,
  z,
} from '../../schema.ts'
import { chosenInOrder } from '../chosen-in-order.ts'
import { cardStatus, problemMembers, truncationMembers } from './head.ts'
import { isRecordValue, recordFieldTypes, type RecordValue, statusValue } from './record-values.ts'

/** The head that record lists and proposed changes share. Unlike the head of the other cards it is open. */
export const listHead = {
  source: z.object({ tool: text(60), url: httpsUrl, read_at: timestamp, path: text(200).optional() }),
  heading: text(200),
  subheading: text(300).optional(),
  inference: openInferenceList.optional(),
  footnote: text(300).optional(),
  noun: z.object({ one: text(60), many: text(60) }),
}

const libraryDownloadPath =
  /^\/api\/v1\/organizations\/[\w-]{1,64}\/agents\/[\w-]{1,64}\/(?:orlet|brannek)\/library\/[\w-]{1,64}\/download$/

function isLibraryDownloadPath(value: unknown): value is string {
  return typeof value === 'string' && libraryDownloadPath.test(value)
}

const fieldDefinition = z
  .object({
    key: identifier,
    label: text(60),
    type: z.enum(recordFieldTypes),
    unit: numberFormat.optional(),
    role: z.enum(['title', 'subtitle', 'id', 'status', 'group', 'value']).optional(),
    priority: integerBetween(1, 9).optional(),
  })
  .refine(({ type, unit }) => unit === undefined || type === 'number')
export type RecordField = z.infer<typeof fieldDefinition>

const listedRecord = z.object({
  id: text(200),
  url: httpsUrl.optional(),
  values: z.custom<Record<string, RecordValue>>(isObject),
  signals: z
    .array(z.object({ text: text(200), tone }))
    .max(4)
    .optional(),
  inference: openInferenceList.optional(),
  related: z
    .array(
      z.object({
        relation: text(60),
        title: text(200),
        id: text(200).optional(),
        url: httpsUrl.optional(),
        status: statusValue.optional(),
      }),
    )
    .max(10)
    .optional(),
  proof: z
    .array(
      z.object({
        url: z.custom<string>(isLibraryDownloadPath),
        caption: text(120),
        video: z.custom<string>(isLibraryDownloadPath).optional(),
      }),
    )
    .max(4)
    .optional(),
  changed_since_read: z.boolean().optional(),
})
export type ListedRecord = z.infer<typeof listedRecord>

const recordsAction = z.object({
  id: identifier,
  label: text(40),
  kind: z.literal('ask'),
  needs_selection: z.boolean().optional(),
})
export type RecordsAction = z.infer<typeof recordsAction>

const recordsSpec = z
  .object({
    ...listHead,
    kind: z.literal('records'),
    status: cardStatus.optional(),
    problem: z.object(problemMembers).optional(),
    truncation: z.object(truncationMembers).optional(),
    layout: z.enum(['auto', 'list', 'card', 'board', 'table']).optional(),
    width: z.enum(['contained', 'full']).optional(),
    group_order: z.array(text(60)).min(1).max(12).refine(areDistinct).optional(),
    evidence: z
      .object({
        language: z.enum(['sql', 'graphql', 'http', 'text']),
        text: text(4000),
        duration_ms: nonNegativeNumber.optional(),
      })
      .optional(),
    fields: z.array(fieldDefinition).min(1).max(16),
    records: z.array(listedRecord).max(100),
    order: z.object({ by: identifier, direction: z.enum(['asc', 'desc']), description: text(120) }).optional(),
    select: z.enum(['none', 'single', 'multiple']).nullish(),
    actions: z.array(recordsAction).min(1).max(3).optional(),
  })
  .refine(({ fields, records, order }) => {
    const types = new Map(fields.map(({ key, type }) => [key, type]))
    return (
      types.size === fields.length &&
      (!order || types.has(order.by)) &&
      records.every(({ values }) => holdsFields(values, types))
    )
  })
  .refine(({ records }) => areDistinct(records.map(({ id }) => id)))
  .refine(({ actions = [], select }) => {
    const canSelect = select === 'single' || select === 'multiple'
    return areDistinct(actions.map(({ id }) => id)) && (canSelect || !actions.some((action) => action.needs_selection))
  })
export type RecordsSpec = z.infer<typeof recordsSpec>

function holdsFields(values: JsonObject, types: ReadonlyMap<string, RecordField['type']>): boolean {
  return Object.entries(values).every(([key, value]) => {
    const type = types.get(key)
    return type !== undefined && isRecordValue(value, type)
  })
}

export function validateRecordsSpec(value: unknown): RecordsSpec | null {
  return acceptedBy(recordsSpec, value)
}

/** The chosen record ids in the order of the spec, or null when the answer is not allowed. */
export function recordsSelection(
  chosen: unknown,
  spec: RecordsSpec,
  action: RecordsAction | null,
  confirmed: boolean,
): string[] | null {
  const ids = chosenInOrder(
    chosen,
    spec.records.map(({ id }) => id),
  )
  if (!ids) return null
  if (!confirmed) return ids.length === 0 && !action ? ids : null
  if (!action) return null
  if (!action.needs_selection) return ids.length === 0 ? ids : null
  return ids.length === 1 || (ids.length > 1 && spec.select === 'multiple') ? ids : null
}
