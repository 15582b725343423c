import type { ReactNode } from 'react'
import type { RecordFieldType, RecordValue as Value, RecordValues } from '#shared/records/cards/record-values.ts'
import type { ListedRecord, RecordField } from '#shared/records/cards/records.ts'
import { formatFieldValue, missingValue, type ValueField } from '../format/field-value.ts'
import { formatCount } from '../format/numbers.ts'
import { formatTimestamp, type Time } from '../format/times.ts'
import { CardLink } from '../frame/card-link.tsx'
import { CardIcon } from '../kit/icon.tsx'
import { CardInitials, CardPill } from '../kit/marks.tsx'
import { inferencePillTones } from '../kit/tones.ts'
import { RecordSparkline } from './sparkline.tsx'
import './records.css'

interface Display {
  field: ValueField
  /** The value as plain text. */
  text: string
  readAt: Time
  long: boolean
  dated: boolean
}

type Views = { [Type in RecordFieldType]?: (value: RecordValues[Type], display: Display) => ReactNode }

const mono = (value: string) => <span className="card-mono">{value}</span>

const views: Views = {
  number: (_value, { text }) => <span className="record-number">{text}</span>,
  boolean: (value) => (value ? 'Yes' : <span className="card-quiet">No</span>),
  time: (value, { text, readAt, dated }) => (
    <time dateTime={value}>{dated ? formatTimestamp(value, readAt, undefined, true) : text}</time>
  ),
  relative_time: (value, { text, readAt, dated }) => (
    <time dateTime={value} title={formatTimestamp(value, readAt, undefined, dated)}>
      {text}
    </time>
  ),
  date: (value, { text }) => <time dateTime={value}>{text}</time>,
  status: (value) => <RecordStatus value={value} />,
  person: ({ person }) => (
    <span className="record-person">
      <CardInitials name={person} />
      <span className="card-cut">{person}</span>
    </span>
  ),
  labels: ({ labels }, { text }) =>
    labels.length > 0 ? (
      <span className="record-labels">
        {labels.map(({ name }, index) => (
          <CardPill key={index} tone="plain">
            {name}
          </CardPill>
        ))}
      </span>
    ) : (
      text
    ),
  diff_size: (value) => <ChangeSize {...value} />,
  sparkline: ({ values }, { text }) => <RecordSparkline values={values} label={text} />,
  progress: ({ done, total }, { text }) => (
    <span className="record-progress">
      <span aria-hidden="true">
        <i style={{ width: `${Math.min(100, (done / total) * 100).toFixed(1)}%` }} />
      </span>
      {text}
    </span>
  ),
  url: ({ url }, { text }) => <CardLink href={url}>{text}</CardLink>,
  code: mono,
  id: mono,
  json: (_value, { text, long }) => {
    const limit = long ? 400 : 40
    return (
      <span className="card-mono" title={text}>
        {text.length > limit ? `${text.slice(0, limit - 1)}…` : text}
      </span>
    )
  },
  longtext: (value) => <span className="whitespace-pre-line">{value}</span>,
}

function RecordStatus({ value: { status, tone, detail } }: { value: RecordValues['status'] }) {
  const isCalm = tone === 'good' || tone === 'neutral'
  return (
    <span>
      {isCalm ? (
        <span className="record-person card-muted">
          {tone === 'good' && <CardIcon name="check" />}
          {status}
        </span>
      ) : (
        <CardPill tone={inferencePillTones[tone]}>{status}</CardPill>
      )}
      {detail && <span className="card-quiet"> {detail}</span>}
    </span>
  )
}

/** Lines that came and went. */
export function ChangeSize({ added, removed }: { added: number; removed: number }) {
  const text = `+${formatCount(added)} −${formatCount(removed)} lines`
  return (
    <span role="img" aria-label={text} className="record-number">
      <span className="card-good">+{formatCount(added)}</span> <span className="card-bad">−{formatCount(removed)}</span>
    </span>
  )
}

export interface RecordValueProps {
  value: Value | undefined
  field: ValueField
  readAt: Time
  /** There is room for much of it. */
  long?: boolean
  /** With the date, also when it is the day of reading. */
  dated?: boolean
  /** Stands for a missing value. */
  nul?: string
}

export function RecordValue({
  value,
  field,
  readAt,
  long = false,
  dated = false,
  nul = missingValue,
}: RecordValueProps) {
  if (value === null || value === undefined)
    return <span className={nul === 'null' ? 'card-quiet card-mono italic' : 'card-quiet'}>{nul}</span>
  const text = formatFieldValue(value, field, readAt)
  const view = views[field.type] as ((value: Value, display: Display) => ReactNode) | undefined
  return view ? view(value, { field, text, readAt, long, dated }) : text
}

/** "212" or "Yes" says nothing without the name of its field. Other values do. */
const needsName = ({ type, role, unit }: ValueField) =>
  type === 'boolean' || (type === 'number' && role !== 'id' && (!unit || unit.kind === 'count'))

/** A value that stands in a line with others, and not in a column with a name. */
export function LineValue({ record, field, readAt }: { record: ListedRecord; field: RecordField; readAt: string }) {
  return (
    <span>
      <span className={needsName(field) ? undefined : 'sr-only'}>{field.label}: </span>
      <RecordValue value={record.values[field.key]} field={field} readAt={readAt} />
    </span>
  )
}
