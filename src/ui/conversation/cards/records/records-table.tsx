import { Fragment, useState } from 'react'
import type { ListedRecord, RecordField, RecordsSpec } from '#shared/records/cards/records.ts'
import { formatFieldValue, isNumericField } from '../format/field-value.ts'
import { formatCount } from '../format/numbers.ts'
import { readClock } from '../format/times.ts'
import { countWithNoun, joinWithAnd } from '../format/words.ts'
import { CardLink } from '../frame/card-link.tsx'
import { useGrowingCount } from '../frame/use-growing-count.ts'
import { CardButton } from '../kit/footer.tsx'
import { CardIcon } from '../kit/icon.tsx'
import { fitRecordColumns } from './fit-columns.ts'
import { hasRecordNotes, RecordNotes } from './record-notes.tsx'
import { RecordValue } from './record-value.tsx'
import { type RecordsSelection, SelectionGroup, SelectionMark } from './selection.tsx'
import { isSortableField, type SortOrder, sortRecords } from './sort-records.ts'

interface RecordsTableProps {
  spec: RecordsSpec
  isWide: boolean
  selection: RecordsSelection | undefined
  /** What the person has sorted by, if anything. */
  userSort: SortOrder | null
  onSort: (order: SortOrder) => void
}

const rowsAtOnce = 30
const longTypes: ReadonlySet<RecordField['type']> = new Set(['text', 'longtext', 'code', 'id', 'url', 'json'])

export function RecordsTable({ spec, isWide, selection, userSort, onSort }: RecordsTableProps) {
  const [isExpanded, setExpanded] = useState(false)
  const { fields, records, source, truncation, heading } = spec
  const order = userSort ?? spec.order
  const fitting = fitRecordColumns(fields, records, {
    readAt: source.read_at,
    sortKey: order?.by,
    hasSelection: selection !== undefined,
  })
  const shown = isWide ? fitting.wide : fitting.narrow
  const columns = isExpanded ? fields : shown
  const hidden = fields.filter((field) => !shown.includes(field))
  const sortField = userSort && fields.find(({ key }) => key === userSort.by)
  const rows = sortField ? sortRecords(records, sortField, userSort.direction) : records
  const rowCount = useGrowingCount(rows.length, rowsAtOnce)
  const dated = new Set(columns.filter((field) => needsDate(field, spec)))
  return (
    <>
      <SelectionGroup selection={selection}>
        <div role="region" aria-label={`${heading} table`} tabIndex={0} className="record-table">
          <table>
            <thead>
              <tr>
                {selection && (
                  <th>
                    <span className="sr-only">Select</span>
                  </th>
                )}
                {columns.map((field) => (
                  <HeaderCell key={field.key} field={field} order={order} onSort={onSort} />
                ))}
              </tr>
            </thead>
            <tbody>
              {rows.slice(0, rowCount).map((record) => (
                <Fragment key={record.id}>
                  <tr data-selected={selection?.value.includes(record.id) || undefined}>
                    {selection && (
                      <td>
                        <SelectionMark selection={selection} id={record.id} label={rowLabel(spec, record)} />
                      </td>
                    )}
                    {columns.map((field) => (
                      <Cell
                        key={field.key}
                        field={field}
                        record={record}
                        readAt={source.read_at}
                        dated={dated.has(field)}
                        isFirst={field === columns[0]}
                      />
                    ))}
                  </tr>
                  {hasRecordNotes(spec, record) && (
                    <tr className="record-detail">
                      <td colSpan={columns.length + (selection ? 1 : 0)}>
                        <RecordNotes spec={spec} record={record} />
                      </td>
                    </tr>
                  )}
                </Fragment>
              ))}
            </tbody>
          </table>
        </div>
      </SelectionGroup>
      {hidden.length > 0 && (
        <CardButton
          variant="quiet"
          size="sm"
          className="record-more"
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? (
            'Show fewer columns'
          ) : (
            <>
              +{countWithNoun(hidden.length, 'column')}{' '}
              <span className="card-quiet">{joinWithAnd(hidden.map(({ label }) => label))}</span>
            </>
          )}
        </CardButton>
      )}
      {userSort && truncation && (
        <p className="record-hidden">
          Sorted within the {formatCount(truncation.shown)} {truncation.noun} shown, not all{' '}
          {truncation.total === null ? 'of them' : formatCount(truncation.total)}.
        </p>
      )}
    </>
  )
}

/** A time alone would be taken for one of the day of reading. */
function needsDate(field: RecordField, { records, source }: RecordsSpec): boolean {
  if (field.type !== 'time') return false
  const read = readClock(source.read_at)
  return records.some(({ values }) => {
    const value = values[field.key]
    if (typeof value !== 'string') return false
    const { year, month, day } = readClock(value)
    return year !== read.year || month !== read.month || day !== read.day
  })
}

function rowLabel({ fields: [first], source }: RecordsSpec, record: ListedRecord): string {
  const value = first && record.values[first.key]
  return first && value !== null && value !== undefined ? formatFieldValue(value, first, source.read_at) : record.id
}

function HeaderCell({
  field,
  order,
  onSort,
}: {
  field: RecordField
  order: SortOrder | undefined
  onSort: (order: SortOrder) => void
}) {
  const direction = order?.by === field.key ? order.direction : null
  const content = (
    <>
      {field.label}
      {direction && <CardIcon name="chevron" size={12} className={direction === 'asc' ? 'rotate-180' : ''} />}
    </>
  )
  return (
    <th
      scope="col"
      data-numeric={isNumericField(field) || undefined}
      aria-sort={direction ? (direction === 'asc' ? 'ascending' : 'descending') : undefined}
    >
      {isSortableField(field) ? (
        <button
          type="button"
          onClick={() => onSort({ by: field.key, direction: direction === 'desc' ? 'asc' : 'desc' })}
        >
          {content}
        </button>
      ) : (
        <span>{content}</span>
      )}
    </th>
  )
}

function Cell({
  field,
  record,
  readAt,
  dated,
  isFirst,
}: {
  field: RecordField
  record: ListedRecord
  readAt: string
  dated: boolean
  isFirst: boolean
}) {
  const value = record.values[field.key]
  const content = <RecordValue value={value} field={field} readAt={readAt} dated={dated} nul="null" />
  return (
    <td
      data-numeric={isNumericField(field) || undefined}
      title={longTypes.has(field.type) ? formatFieldValue(value, field, readAt) : undefined}
    >
      {isFirst && field.type !== 'url' ? <CardLink href={record.url}>{content}</CardLink> : content}
    </td>
  )
}
