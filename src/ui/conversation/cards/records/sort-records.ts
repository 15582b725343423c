import type { ListedRecord, RecordField } from '#shared/records/cards/records.ts'
import type { RecordValue } from '#shared/records/cards/record-values.ts'

export interface SortOrder {
  by: string
  direction: 'asc' | 'desc'
}

const sortableTypes: ReadonlySet<RecordField['type']> = new Set([
  'text',
  'id',
  'code',
  'number',
  'time',
  'relative_time',
  'date',
])

/** Agents mark the fields that a person may sort by. */
export function isSortableField(field: RecordField & { sortable?: unknown }): boolean {
  return field.sortable === true && sortableTypes.has(field.type)
}

function sortValue(value: RecordValue | undefined, { type }: RecordField): number | string | null {
  if (typeof value === 'number') return value
  if (typeof value !== 'string') return null
  return type === 'time' || type === 'relative_time' || type === 'date' ? Date.parse(value) : value.toLowerCase()
}

/** Records without a value stand last, whatever the direction. */
export function sortRecords(
  records: readonly ListedRecord[],
  field: RecordField,
  direction: SortOrder['direction'],
): ListedRecord[] {
  const sign = direction === 'asc' ? 1 : -1
  return records
    .map((record) => ({ record, value: sortValue(record.values[field.key], field) }))
    .toSorted(({ value: first }, { value: second }) => {
      if (first === null || second === null) return Number(first === null) - Number(second === null)
      if (first === second) return 0
      return first < second ? -sign : sign
    })
    .map(({ record }) => record)
}
