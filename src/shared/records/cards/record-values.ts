import { isAnyText, isCalendarDate, isFiniteNumber, isTimestamp } from '../../checks.ts'
import { acceptedBy, count, finiteNumber, httpsUrl, text, tone, z } from '../../schema.ts'

export const recordFieldTypes = [
  'text',
  'longtext',
  'code',
  'id',
  'number',
  'time',
  'relative_time',
  'date',
  'status',
  'person',
  'labels',
  'diff_size',
  'sparkline',
  'progress',
  'url',
  'boolean',
  'json',
] as const
export type RecordFieldType = (typeof recordFieldTypes)[number]

export const statusValue = z.object({ status: text(80), tone, detail: text(200).optional() })

/** Values that are made of members. */
const objectValues = {
  status: statusValue,
  person: z.object({ person: text(120), avatar_url: httpsUrl.optional() }),
  labels: z.object({ labels: z.array(z.object({ name: text(60) })).max(20) }),
  diff_size: z.object({ added: count, removed: count }),
  sparkline: z.object({ values: z.array(finiteNumber.nullable()).max(60) }),
  progress: z
    .object({ done: finiteNumber, total: finiteNumber })
    .refine(({ done, total }) => total > 0 && done >= 0 && done <= total),
  url: z.object({ url: httpsUrl, text: text(200).optional() }),
}
type ObjectValues = { [Type in keyof typeof objectValues]: z.infer<(typeof objectValues)[Type]> }

/** What a field of each type holds when it is not null. */
export interface RecordValues extends ObjectValues {
  text: string
  longtext: string
  code: string
  id: string
  number: number
  time: string
  relative_time: string
  date: string
  boolean: boolean
  json: object
}
export type RecordValue = RecordValues[RecordFieldType] | null

export function isRecordValue<Type extends RecordFieldType>(
  value: unknown,
  type: Type,
): value is RecordValues[Type] | null
export function isRecordValue(value: unknown, type: RecordFieldType): boolean {
  if (value === null) return true
  switch (type) {
    case 'text':
    case 'longtext':
    case 'code':
    case 'id':
      return isAnyText(value, 4000)
    case 'number':
      return isFiniteNumber(value)
    case 'time':
    case 'relative_time':
      return isTimestamp(value)
    case 'date':
      return isCalendarDate(value)
    case 'boolean':
      return typeof value === 'boolean'
    case 'json':
      return typeof value === 'object'
    default:
      return acceptedBy<unknown>(objectValues[type], value) !== null
  }
}
