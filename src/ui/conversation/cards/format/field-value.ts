import type { NumberFormat } from '#shared/checks.ts'
import type { RecordFieldType, RecordValue, RecordValues } from '#shared/records/cards/record-values.ts'
import { formatCount, formatUnitValue } from './numbers.ts'
import { formatCalendarDate, formatRelativeTime, formatTimestamp, type Time } from './times.ts'

/** What tells how a value is written. */
export interface ValueField {
  type: RecordFieldType
  role?: string | undefined
  unit?: NumberFormat | undefined
}

export const missingValue = '–'

type Formatters = {
  [Type in RecordFieldType]: (value: RecordValues[Type], readAt: Time, field: ValueField, zone?: string) => string
}

const plain = (value: string) => value

const formatters: Formatters = {
  text: plain,
  longtext: plain,
  code: plain,
  id: plain,
  number: (value, _readAt, { role, unit }) => (role === 'id' ? String(value) : formatUnitValue(value, unit)),
  boolean: (value) => (value ? 'Yes' : 'No'),
  time: (value, readAt, _field, zone) => formatTimestamp(value, readAt, zone),
  relative_time: (value, readAt, _field, zone) => formatRelativeTime(value, readAt, zone),
  date: (value, readAt, _field, zone) => formatCalendarDate(value, readAt, zone),
  status: ({ status, detail }) => (detail ? `${status} (${detail})` : status),
  person: ({ person }) => person,
  labels: ({ labels }) => labels.map(({ name }) => name).join(', ') || missingValue,
  diff_size: ({ added, removed }) => `+${formatCount(added)} −${formatCount(removed)}`,
  sparkline({ values }) {
    const known = values.filter((value) => value !== null)
    return known.length > 0 ? `${formatCount(known[0]!)} to ${formatCount(known.at(-1)!)}` : missingValue
  },
  progress: ({ done, total }) =>
    total === 100 ? `${formatCount(done)}%` : `${formatCount(done)} of ${formatCount(total)}`,
  url: ({ url, text }) => text ?? url.replace(/^https:\/\//, '').replace(/[?#].*$/s, ''),
  json: (value) => JSON.stringify(value),
}

/** A value of a record as plain text. */
export function formatFieldValue(
  value: RecordValue | undefined,
  field: ValueField,
  readAt: Time,
  zone?: string,
): string {
  if (value === null || value === undefined) return missingValue
  const format = formatters[field.type] as (
    value: RecordValue,
    readAt: Time,
    field: ValueField,
    zone?: string,
  ) => string
  return format(value, readAt, field, zone)
}

/** Numbers stand at the end of their column. */
export function isNumericField({ type }: ValueField): boolean {
  return type === 'number' || type === 'diff_size' || type === 'progress'
}
