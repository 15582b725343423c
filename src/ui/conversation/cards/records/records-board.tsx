import { useState } from 'react'
import type { ListedRecord, RecordField, RecordsSpec } from '#shared/records/cards/records.ts'
import { CardLink } from '../frame/card-link.tsx'
import { CardButton } from '../kit/footer.tsx'
import { CardPill } from '../kit/marks.tsx'
import { inferencePillTones } from '../kit/tones.ts'
import { fieldByRole, groupKey, groupValues } from './choose-layout.ts'
import { RecordNotes } from './record-notes.tsx'
import { recordTitle } from './record-title.ts'
import { LineValue } from './record-value.tsx'

/** A column for each group. */
export function RecordsBoard({ spec, isWide }: { spec: RecordsSpec; isWide: boolean }) {
  const groupField = fieldByRole(spec.fields, 'group')
  if (!groupField) return null
  return (
    <div className="record-board">
      {groupValues(spec).map((group) => (
        <BoardGroup
          key={group}
          spec={spec}
          group={group}
          groupField={groupField}
          records={spec.records.filter((record) => groupKey(record, groupField) === group)}
          limit={isWide ? 5 : 3}
        />
      ))}
    </div>
  )
}

interface BoardGroupProps {
  spec: RecordsSpec
  group: string
  groupField: RecordField
  records: readonly ListedRecord[]
  /** So many are shown at first. */
  limit: number
}

function BoardGroup({ spec, group, groupField, records, limit }: BoardGroupProps) {
  const [isExpanded, setExpanded] = useState(false)
  const hidden = records.length - limit
  return (
    <section>
      <h4>
        {group} <span className="card-muted shrink-0">{records.length}</span>
      </h4>
      {records.length === 0 && <p className="card-quiet">None</p>}
      <ul>
        {(isExpanded ? records : records.slice(0, limit)).map((record) => (
          <li key={record.id}>
            <BoardRecord spec={spec} record={record} groupField={groupField} />
          </li>
        ))}
      </ul>
      {hidden > 0 && (
        <CardButton variant="quiet" size="sm" aria-expanded={isExpanded} onClick={() => setExpanded(!isExpanded)}>
          {isExpanded ? 'Show fewer' : `Show ${hidden} more`}
        </CardButton>
      )}
    </section>
  )
}

function BoardRecord({
  spec,
  record,
  groupField,
}: {
  spec: RecordsSpec
  record: ListedRecord
  groupField: RecordField
}) {
  const isShown = ({ key }: RecordField) => record.values[key] !== null && record.values[key] !== undefined
  const others = spec.fields.filter((field) => field !== groupField && field.role !== 'title' && isShown(field))
  const amounts = others.filter(({ type, unit }) => type === 'number' && unit)
  // A single amount is what the eye compares down the column.
  const ordered = amounts.length === 1 ? [...others.filter((field) => field !== amounts[0]), amounts[0]!] : others
  return (
    <>
      <p>
        <CardLink href={record.url}>{recordTitle(spec, record)}</CardLink>
      </p>
      <p className="card-facts record-meta" data-amount={amounts.length === 1 || undefined}>
        {ordered.map((field) => (
          <LineValue key={field.key} record={record} field={field} readAt={spec.source.read_at} />
        ))}
        <GroupDetail record={record} field={groupField} />
      </p>
      <RecordNotes spec={spec} record={record} />
    </>
  )
}

/** The column has told the state already. What it has to add is shown, and that it isn't well. */
function GroupDetail({ record, field }: { record: ListedRecord; field: RecordField }) {
  const value = record.values[field.key]
  if (typeof value !== 'object' || value === null || !('status' in value)) return null
  const isCalm = value.tone === 'good' || value.tone === 'neutral'
  if (isCalm) return value.detail && <span>{value.detail}</span>
  return (
    <span>
      <CardPill tone={inferencePillTones[value.tone]}>{value.detail ?? value.status}</CardPill>
    </span>
  )
}
