import type { ListedRecord, RecordField } from '#shared/records/cards/records.ts'
import { formatFieldValue } from '../format/field-value.ts'
import type { Time } from '../format/times.ts'
import { fieldPriority } from './field-slots.ts'
import { isSortableField } from './sort-records.ts'

const narrowCard = 398
const wideCard = 560
const cellPadding = 20

interface ColumnOptions {
  readAt: Time
  /** The column that the table is sorted by is among the last to go. */
  sortKey?: string | undefined
  hasSelection?: boolean
}

export interface FittingColumns {
  narrow: RecordField[]
  wide: RecordField[]
}

/** The columns that a table shows at first, in a narrow card and in a wide one. Widths are estimated from the texts. */
export function fitRecordColumns(
  fields: readonly RecordField[],
  records: readonly ListedRecord[],
  options: ColumnOptions,
): FittingColumns {
  return {
    narrow: fitColumns(narrowCard, fields, records, options),
    wide: fitColumns(wideCard, fields, records, options),
  }
}

function fitColumns(
  width: number,
  fields: readonly RecordField[],
  records: readonly ListedRecord[],
  { readAt, sortKey, hasSelection = false }: ColumnOptions,
): RecordField[] {
  const isWide = width >= wideCard
  const maxWidth = isWide ? 340 : 188
  const maxCharacters = isWide ? 44 : 22

  const widthOf = (field: RecordField) => {
    const header = field.label.length * 7.2 + (isSortableField(field) ? 16 : 0) + cellPadding
    const character = field.type === 'id' || field.type === 'code' || field.type === 'json' ? 7.6 : 7.3
    return records.reduce((widest, { values }) => {
      const characters = Math.min(charactersOf(values[field.key], field, readAt), maxCharacters + 1)
      return Math.max(widest, Math.min(maxWidth, characters * character + cellPadding))
    }, header)
  }
  const rankOf = (field: RecordField) => (field === fields[0] || field.key === sortKey ? 0 : fieldPriority(field))

  let room = width - 2 * ((width >= 520 ? 22 : 16) - cellPadding / 2) - (hasSelection ? 28 : 0)
  const taken = new Set<RecordField>()
  for (const field of fields.toSorted((first, second) => rankOf(first) - rankOf(second))) {
    const needed = widthOf(field)
    if (taken.size >= 2 && needed > room) break
    taken.add(field)
    room -= needed
  }
  return fields.filter((field) => taken.has(field))
}

function charactersOf(value: ListedRecord['values'][string] | undefined, field: RecordField, readAt: Time): number {
  if (value === null || value === undefined) return 4
  if (field.type === 'sparkline') return 10
  if (field.type === 'progress') return 16
  return formatFieldValue(value, field, readAt).length + (field.type === 'person' ? 4 : 0)
}
