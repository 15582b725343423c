import type { ReactNode } from 'react'
import type { ListedRecord, RecordField, RecordsSpec } from '#shared/records/cards/records.ts'
import { formatFieldValue, isNumericField } from '../format/field-value.ts'
import { joinWithAnd } from '../format/words.ts'
import { CardLink } from '../frame/card-link.tsx'
import { useGrowingCount } from '../frame/use-growing-count.ts'
import { type FieldSlots, recordFieldSlots } from './field-slots.ts'
import { RecordNotes } from './record-notes.tsx'
import { recordTitle } from './record-title.ts'
import { LineValue, RecordValue } from './record-value.tsx'
import { type RecordsSelection, SelectionGroup, SelectionMark } from './selection.tsx'

const rowsAtOnce = 40

interface RecordsListProps {
  spec: RecordsSpec
  isWide: boolean
  selection: RecordsSelection | undefined
}

/** One row for each record. A wide card has columns beside the title, a narrow one lines below it. */
export function RecordsList({ spec, isWide, selection }: RecordsListProps) {
  const { fields, records, source } = spec
  const shown = useGrowingCount(records.length, rowsAtOnce)
  const slots = recordFieldSlots(fields)
  const columns = isWide ? slots.columns : []
  const widths = columns.map((field) => columnWidth(field, spec))
  const template = ['minmax(0, 1fr)', ...widths.map((width) => `${width}px`)].join(' ')
  return (
    <SelectionGroup selection={selection}>
      {columns.length > 0 && (
        <div aria-hidden="true" className="record-head" style={{ gridTemplateColumns: template }}>
          <span className={selection && 'ps-[26px]'}>{slots.title?.label}</span>
          {columns.map((field) => (
            <span key={field.key} data-numeric={isNumericField(field) || undefined}>
              {field.label}
            </span>
          ))}
        </div>
      )}
      <ul className="record-list" data-long={records.length > 20 || undefined}>
        {records.slice(0, shown).map((record) => (
          <li key={record.id}>
            {selection && <SelectionMark selection={selection} id={record.id} label={recordTitle(spec, record)} />}
            <div className="record-row">
              <div className="record-columns" style={{ gridTemplateColumns: template }}>
                <div className="min-w-0">
                  <RecordTitle spec={spec} record={record} slots={slots} />
                  <MetaLine spec={spec} record={record} slots={slots} isWide={isWide} />
                </div>
                {columns.map((field) => (
                  <div key={field.key} className="record-cell" data-numeric={isNumericField(field) || undefined}>
                    <span className="sr-only">{field.label}: </span>
                    <RecordValue value={record.values[field.key]} field={field} readAt={source.read_at} />
                  </div>
                ))}
              </div>
              {!isWide && <FieldLine spec={spec} record={record} fields={slots.narrow} />}
              <RecordNotes spec={spec} record={record} />
            </div>
          </li>
        ))}
      </ul>
      {!isWide && slots.dropped.length > 0 && (
        <p className="record-hidden">
          Not shown at this width: {joinWithAnd(slots.dropped.map(({ label }) => label))}.{' '}
          {slots.dropped.length === 1 ? 'It is' : 'They are'} in {source.tool}.
        </p>
      )}
    </SelectionGroup>
  )
}

/** The rows are laid out one by one, so what they share is reckoned from their texts. */
function columnWidth(field: RecordField, { records, source }: RecordsSpec): number {
  // What stands beside the text, in letters.
  const extra = field.type === 'progress' ? 8 : field.type === 'person' || field.type === 'status' ? 3 : 0
  const characters = records.reduce((longest, { values }) => {
    return Math.max(longest, formatFieldValue(values[field.key], field, source.read_at).length + extra)
  }, field.label.length)
  return Math.min(128, Math.max(56, Math.round(characters * 7.2)))
}

function RecordTitle({ spec, record, slots }: { spec: RecordsSpec; record: ListedRecord; slots: FieldSlots }) {
  return (
    <p className="record-title">
      <CardLink href={record.url} className={slots.title?.type === 'id' ? 'card-mono' : ''}>
        {recordTitle(spec, record)}
      </CardLink>
    </p>
  )
}

const isMissing = (record: ListedRecord, { key }: RecordField) =>
  record.values[key] === null || record.values[key] === undefined

function MetaLine({
  spec,
  record,
  slots: { id, subtitle, wideMeta, narrowMeta },
  isWide,
}: {
  spec: RecordsSpec
  record: ListedRecord
  slots: FieldSlots
  isWide: boolean
}) {
  const fields = [id, subtitle, ...(isWide ? wideMeta : narrowMeta)].filter((field) => field !== undefined)
  return <FieldLine spec={spec} record={record} fields={fields} isQuiet />
}

function FieldLine({
  spec,
  record,
  fields,
  isQuiet = false,
}: {
  spec: RecordsSpec
  record: ListedRecord
  fields: readonly RecordField[]
  isQuiet?: boolean
}): ReactNode {
  const shown = fields.filter((field) => !isMissing(record, field))
  if (shown.length === 0) return null
  return (
    <p className={isQuiet ? 'card-facts record-meta' : 'card-facts'}>
      {shown.map((field) => (
        <LineValue key={field.key} record={record} field={field} readAt={spec.source.read_at} />
      ))}
    </p>
  )
}
