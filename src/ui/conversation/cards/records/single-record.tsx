import type { ListedRecord, RecordField, RecordsSpec } from '#shared/records/cards/records.ts'
import type { LibraryImageSource } from '#ui/state/api/library-link.ts'
import { formatTimestamp } from '../format/times.ts'
import { CardInferenceList } from '../frame/inference-list.tsx'
import { CardLink } from '../frame/card-link.tsx'
import { type CardStatus, CardStatusGlyph } from '../kit/status-glyph.tsx'
import type { Tone } from '#shared/checks.ts'
import { fieldByRole } from './choose-layout.ts'
import { RecordProof } from './proof.tsx'
import { isOutdated } from './record-notes.tsx'
import { recordTitle } from './record-title.ts'
import { RecordValue } from './record-value.tsx'

const signalGlyphs: Readonly<Record<Tone, CardStatus>> = {
  bad: 'fail',
  warn: 'warn',
  info: 'run',
  good: 'ok',
  neutral: 'wait',
}

interface SingleRecordProps {
  spec: RecordsSpec
  record: ListedRecord
  /** Stands in the header already. */
  statusField: RecordField | null
  library: LibraryImageSource | undefined
}

/** Everything that is known about one record. */
export function SingleRecord({ spec, record, statusField, library }: SingleRecordProps) {
  const { fields, heading, source, noun } = spec
  const { proof = [], related = [], signals = [] } = record
  const idField = fieldByRole(fields, 'id')
  const title = recordTitle(spec, record)
  const isFilled = ({ key }: RecordField) => record.values[key] !== null && record.values[key] !== undefined
  const texts = fields.filter((field) => field.type === 'longtext' && record.values[field.key])
  const facts = fields.filter(
    (field) => field.role !== 'title' && field !== idField && field !== statusField && field.type !== 'longtext',
  )
  return (
    <div className="record-single" data-proof={proof.length > 0 || undefined}>
      <div className="min-w-0">
        {(title !== heading || idField) && (
          <p className="card-facts">
            {title !== heading && (
              <CardLink href={record.url} className="record-title">
                {title}
              </CardLink>
            )}
            {idField && isFilled(idField) && (
              <CardLink href={title === heading ? record.url : undefined}>
                <RecordValue value={record.values[idField.key]} field={idField} readAt={source.read_at} />
              </CardLink>
            )}
          </p>
        )}
        {signals.length > 0 && (
          <ul className="record-signals">
            {signals.map(({ text, tone }, index) => (
              <li key={index}>
                <CardStatusGlyph status={signalGlyphs[tone]} />
                {text}
              </li>
            ))}
          </ul>
        )}
        <CardInferenceList items={record.inference} />
        {isOutdated(spec, record) && (
          <p className="card-warn">
            {source.tool} reports a newer version of this {noun.one} than the one read at{' '}
            {formatTimestamp(source.read_at, source.read_at)}. What is below may be out of date.
          </p>
        )}
        {texts.map((field) => (
          <section key={field.key}>
            <h4>{field.label}</h4>
            <p className="record-text">
              <RecordValue value={record.values[field.key]} field={field} readAt={source.read_at} long />
            </p>
          </section>
        ))}
        {facts.length > 0 && (
          <dl className="record-facts">
            {facts.map((field) => (
              <div key={field.key}>
                <dt>{field.label}</dt>
                <dd>
                  <RecordValue value={record.values[field.key]} field={field} readAt={source.read_at} long />
                </dd>
              </div>
            ))}
          </dl>
        )}
        {related.length > 0 && <RelatedRecords related={related} spec={spec} />}
      </div>
      {proof.length > 0 && <RecordProof proof={proof} library={library} />}
    </div>
  )
}

function RelatedRecords({ related, spec }: { related: NonNullable<ListedRecord['related']>; spec: RecordsSpec }) {
  return (
    <section>
      <h4>
        Related <span className="card-quiet">{related.length}</span>
      </h4>
      <ul>
        {related.map(({ relation, id, title, url, status }, index) => (
          <li key={index} className="record-related">
            <span className="card-muted">{relation}</span>
            {id ? (
              <>
                <CardLink href={url} className="card-mono">
                  {id}
                </CardLink>
                <span>{title}</span>
              </>
            ) : (
              <CardLink href={url}>{title}</CardLink>
            )}
            {status && <RecordValue value={status} field={{ type: 'status' }} readAt={spec.source.read_at} />}
          </li>
        ))}
      </ul>
    </section>
  )
}
