import { isBlank } from '#shared/checks.ts'
import type { ListedRecord, RecordsSpec } from '#shared/records/cards/records.ts'
import { formatFieldValue } from '../format/field-value.ts'
import { fieldByRole } from './choose-layout.ts'

/** What a record is called where it is spoken of. */
export function recordTitle({ fields, source }: Pick<RecordsSpec, 'fields' | 'source'>, record: ListedRecord): string {
  const field = fieldByRole(fields, 'title')
  const value = field && record.values[field.key]
  const title = field && value !== null && value !== undefined ? formatFieldValue(value, field, source.read_at) : ''
  // A mail without a subject still has to be opened.
  return isBlank(title) ? record.id : title
}
