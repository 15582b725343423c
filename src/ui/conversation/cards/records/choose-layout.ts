import type { ListedRecord, RecordField, RecordsSpec } from '#shared/records/cards/records.ts'

export type RecordsLayout = 'card' | 'board' | 'list' | 'table'
type Grouped = Pick<RecordsSpec, 'fields' | 'records' | 'group_order'>

export function fieldByRole(fields: readonly RecordField[], role: RecordField['role']): RecordField | undefined {
  return fields.find((field) => field.role === role)
}

/** The group that a record of a board stands in. */
export function groupKey(record: ListedRecord, field: RecordField): string {
  const value = record.values[field.key]
  if (typeof value === 'string') return value
  return typeof value === 'object' && value !== null && 'status' in value ? value.status : 'None'
}

/** The groups of a board in their order. Without a field to group by there are none. */
export function groupValues({ fields, records, group_order = [] }: Grouped): string[] {
  const field = fieldByRole(fields, 'group')
  if (!field || (field.type !== 'text' && field.type !== 'status')) return []
  return [...new Set([...group_order, ...records.map((record) => groupKey(record, field))])]
}

export function chooseRecordsLayout(spec: Grouped & Pick<RecordsSpec, 'layout'>): RecordsLayout {
  const { layout = 'auto', fields, records } = spec
  const groups = groupValues(spec).length
  if (layout === 'board' && groups === 0) return 'list'
  if (layout === 'card' && records.length !== 1) return 'list'
  if (layout !== 'auto') return layout
  if (records.length === 1) return 'card'
  if (groups >= 1 && groups <= 6 && records.length <= 40) return 'board'
  return fieldByRole(fields, 'title') ? 'list' : 'table'
}
