import type { ListedRecord, RecordsSpec } from '#shared/records/cards/records.ts'
import { CardInferenceList } from '../frame/inference-list.tsx'
import { CardPill } from '../kit/marks.tsx'
import { inferencePillTones } from '../kit/tones.ts'

/** Whether the tool has a newer version of a record. When all of the card is out of date, its banner says so. */
export function isOutdated(spec: Pick<RecordsSpec, 'status'>, record: ListedRecord): boolean {
  return record.changed_since_read === true && spec.status !== 'stale'
}

export function hasRecordNotes(spec: RecordsSpec, record: ListedRecord): boolean {
  return isOutdated(spec, record) || !!record.signals?.length || !!record.inference?.length
}

/** What is noteworthy about one record of several: its signals, then what the agent concluded. */
export function RecordNotes({ spec, record }: { spec: RecordsSpec; record: ListedRecord }) {
  if (!hasRecordNotes(spec, record)) return null
  const isChanged = isOutdated(spec, record)
  return (
    <div className="record-notes">
      {(isChanged || record.signals) && (
        <p className="record-labels">
          {isChanged && <CardPill tone="amber">Changed in {spec.source.tool} since read</CardPill>}
          {record.signals?.map(({ text, tone }, index) => (
            <CardPill key={index} tone={inferencePillTones[tone]}>
              {text}
            </CardPill>
          ))}
        </p>
      )}
      <CardInferenceList items={record.inference} />
    </div>
  )
}
