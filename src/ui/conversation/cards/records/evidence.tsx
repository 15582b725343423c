import type { RecordsSpec } from '#shared/records/cards/records.ts'
import { formatUnitValue } from '../format/numbers.ts'
import { CardFold } from '../frame/card-fold.tsx'

/** The request that gave the data, folded to one line. */
export function RecordsEvidence({
  evidence: { language, text, duration_ms },
}: {
  evidence: NonNullable<RecordsSpec['evidence']>
}) {
  const name = language === 'text' ? 'Request' : language.toUpperCase()
  const summary = (
    <>
      <span className="shrink-0">
        <b>{name}</b>
        {duration_ms !== undefined && ` · ${formatUnitValue(duration_ms, { kind: 'duration', base: 'ms' })}`}
      </span>
      <code aria-hidden="true" className="card-cut">
        {text.replace(/\s+/g, ' ')}
      </code>
    </>
  )
  return (
    <div className="record-evidence">
      <CardFold summary={summary}>
        <pre tabIndex={0} aria-label={name}>
          {text}
        </pre>
      </CardFold>
    </div>
  )
}
