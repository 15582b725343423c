import type { ListedRecord, RecordsSpec } from '#shared/records/cards/records.ts'
import { formatFieldValue } from '../format/field-value.ts'
import { fieldByRole } from './choose-layout.ts'

/** What a record is called where it is spoken of. */
export function recordTitle({ fields, source }: Pick<RecordsSpec, 'fields' | 'source'>, record: ListedRecord): string {
  const field = fieldByRole(fields, 'title')
  const value = field && record.values[field.key]
  return field && value !== null && value !== undefined ? formatFieldValue(value, field, source.read_at) : record.id
}
