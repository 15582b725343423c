import type { ReactNode } from 'react'
import type { ChangesItem, FieldChange } from '#shared/records/changes.ts'
import { withoutEnd } from '../../../cards/format/words.ts'
import { CardFold } from '../../../cards/frame/card-fold.tsx'
import { CardLink } from '../../../cards/frame/card-link.tsx'
import { CardChoiceMark } from '../../../cards/kit/choices.tsx'
import { CardPill } from '../../../cards/kit/marks.tsx'
import { CardStatusGlyph } from '../../../cards/kit/status-glyph.tsx'
import { inferencePillTones } from '../../../cards/kit/tones.ts'
import { RecordValue } from '../../../cards/records/record-value.tsx'
import { formatExactNumber, formatExactTime, isLongStatement } from './changes-model.ts'

interface ValueProps {
  change: FieldChange
  value: FieldChange['before']
  readAt: string
}

function ExactValue({ change: { type = 'text', unit }, value, readAt }: ValueProps): ReactNode {
  if (typeof value === 'number') return formatExactNumber(value, unit)
  if (typeof value === 'string' && (type === 'time' || type === 'relative_time'))
    return (
      <time dateTime={value} title={value}>
        {formatExactTime(value)}
      </time>
    )
  // The name of an address, or its beginning, would hide what changes.
  if (type === 'url' && typeof value === 'object' && value !== null && 'url' in value)
    return <CardLink href={value.url}>{[...new Set([value.text, value.url])].filter(Boolean).join(' · ')}</CardLink>
  if (type === 'json' && value !== null) return <span className="card-mono">{JSON.stringify(value)}</span>
  return <RecordValue value={value} field={{ type, ...(unit && { unit }) }} readAt={readAt} long />
}

function ChangeValue({ change, readAt }: { change: FieldChange; readAt: string }) {
  return (
    <span className="change-value">
      <span className="sr-only">from </span>
      <del>
        <ExactValue change={change} value={change.before} readAt={readAt} />
      </del>
      <span aria-hidden="true">→</span>
      <span className="sr-only"> to </span>
      <ins>
        <ExactValue change={change} value={change.after} readAt={readAt} />
      </ins>
    </span>
  )
}

function Statement({ language, text, effect }: NonNullable<ChangesItem['statement']>) {
  const block = <pre className="change-statement">{text}</pre>
  if (!isLongStatement(text)) {
    return (
      <>
        {block}
        <p>{effect}</p>
      </>
    )
  }
  return (
    <>
      <p>{effect}</p>
      <CardFold summary={`Show ${language === 'text' ? 'text' : language.toUpperCase()}`} className="change-fold">
        {block}
      </CardFold>
    </>
  )
}

export interface ChangeItemRowProps {
  item: ChangesItem
  isTicked: boolean
  isOnly: boolean
  /** The field stands above the column. */
  isColumn: boolean
  readAt: string
}

export function ChangeItemRow({ item, isTicked, isOnly, isColumn, readAt }: ChangeItemRowProps) {
  const { id, title, url, changes, statement, flag, irreversible } = item
  return (
    <li className="change-item" data-ticked={isTicked}>
      {!isOnly && <CardChoiceMark multiple value={id} label={title} />}
      <div className="change-content">
        <p className="change-head">
          <CardLink href={url} className="change-title">
            {title}
          </CardLink>
          {changes && id !== title && <span className="card-mono card-quiet">{id}</span>}
          {flag && <CardPill tone={inferencePillTones[flag.tone]}>{flag.text}</CardPill>}
        </p>
        {!isColumn && changes && (
          <dl className="change-fields">
            {changes.map((change, index) => (
              <div key={index}>
                <dt>{change.field}</dt>
                <dd>
                  <ChangeValue change={change} readAt={readAt} />
                </dd>
              </div>
            ))}
          </dl>
        )}
        {statement && <Statement {...statement} />}
        {irreversible && (
          <p className={isTicked ? 'change-loss card-bad' : 'change-loss card-quiet'}>
            <CardStatusGlyph status={isTicked ? 'fail' : 'skip'} />
            <span>
              <b>Cannot be undone.</b> Loses {withoutEnd(irreversible.what_is_lost)}.
            </span>
          </p>
        )}
      </div>
      {isColumn && (
        <p className="change-column">
          {/* In a wide card the head of the column shows it, but is not read out. */}
          <span className="@min-[520px]/card:sr-only">{changes![0]!.field}: </span>
          <ChangeValue change={changes![0]!} readAt={readAt} />
        </p>
      )}
    </li>
  )
}
