import { type ReactNode, type Ref, useId, useState } from 'react'
import type { ListedRecord, RecordField, RecordsSpec } from '#shared/records/cards/records.ts'
import type { LibraryImageSource } from '#ui/state/api/library-link.ts'
import { formatCount } from '../format/numbers.ts'
import { countWithNoun } from '../format/words.ts'
import {
  CardError,
  CardFootnote,
  CardTruncation,
  type DataCardProps,
  DataStatusPill,
  PartialBanner,
  SourceIcon,
  StaleBanner,
} from '../frame/card-frame.tsx'
import { linkClicks } from '../frame/card-link.tsx'
import { CardInferenceList } from '../frame/inference-list.tsx'
import { useElementWidth } from '../frame/use-element-width.ts'
import { CardStatusPill } from '../kit/marks.tsx'
import { CardBody, CardHeader, CardSubheading, CardSurface, CardTitle } from '../kit/surface.tsx'
import { chooseRecordsLayout, fieldByRole, type RecordsLayout } from './choose-layout.ts'
import { RecordsEvidence } from './evidence.tsx'
import { RecordsBoard } from './records-board.tsx'
import { RecordsList } from './records-list.tsx'
import { RecordsTable } from './records-table.tsx'
import type { RecordsSelection } from './selection.tsx'
import { SingleRecord } from './single-record.tsx'
import type { SortOrder } from './sort-records.ts'

export interface OrletRecordsCardProps extends DataCardProps<RecordsSpec> {
  selection?: RecordsSelection | undefined
  /** Closes the card. */
  footer?: ReactNode
  library?: LibraryImageSource | undefined
  ref?: Ref<HTMLElement>
}

/** Records that the agent read, as a card, a board, a list or a table. */
export function OrletRecordsCard({
  spec,
  sourceIcon,
  onOpenLink,
  selection,
  footer,
  library,
  ref,
}: OrletRecordsCardProps) {
  const titleId = useId()
  const [width, widthRef] = useElementWidth()
  const [userSort, setUserSort] = useState<SortOrder | null>(null)
  const { source, heading, subheading, status = 'ok', problem, inference, truncation, footnote, records } = spec
  const chosen = chooseRecordsLayout(spec)
  const layout = selection && chosen === 'board' ? 'list' : chosen
  const [only] = records
  const headerStatus = layout === 'card' && only ? statusForHeader(spec, only) : null
  return (
    <CardSurface ref={ref} aria-labelledby={titleId} onClick={linkClicks(onOpenLink)}>
      <CardHeader
        tool={source.tool}
        icon={sourceIcon && <SourceIcon key={sourceIcon} tool={source.tool} src={sourceIcon} />}
        path={source.path}
        readAt={source.read_at}
        href={source.url}
        status={
          status === 'stale' || status === 'partial' ? (
            <DataStatusPill status={status} />
          ) : (
            headerStatus && <CardStatusPill tone={headerStatus.tone}>{headerStatus.text}</CardStatusPill>
          )
        }
      />
      <CardTitle id={titleId} count={layout !== 'card' && records.length > 0 ? countText(spec, userSort) : null}>
        {heading}
      </CardTitle>
      {subheading && <CardSubheading>{subheading}</CardSubheading>}
      {status === 'stale' && <StaleBanner spec={spec} />}
      {status === 'partial' && problem && (
        <div className="card-notes">
          <PartialBanner spec={spec} />
        </div>
      )}
      {status === 'error' ? (
        <CardError spec={spec} />
      ) : (
        <div ref={widthRef}>
          <CardBody>
            <CardInferenceList items={inference} />
            {only ? (
              width !== null && (
                <RecordsBody
                  {...{ spec, layout, selection, library, userSort }}
                  statusField={headerStatus?.field ?? null}
                  isWide={width >= 560}
                  onSort={setUserSort}
                />
              )
            ) : (
              <p className="card-muted">
                No {spec.noun.many}. {problem?.detail}
              </p>
            )}
            {spec.evidence && <RecordsEvidence evidence={spec.evidence} />}
          </CardBody>
        </div>
      )}
      {truncation && <CardTruncation truncation={truncation} source={source} />}
      <CardFootnote>{footnote}</CardFootnote>
      {footer}
    </CardSurface>
  )
}

interface RecordsBodyProps {
  spec: RecordsSpec
  layout: RecordsLayout
  isWide: boolean
  selection: RecordsSelection | undefined
  library: LibraryImageSource | undefined
  statusField: RecordField | null
  userSort: SortOrder | null
  onSort: (order: SortOrder) => void
}

function RecordsBody({
  spec,
  layout,
  isWide,
  selection,
  library,
  statusField,
  userSort,
  onSort,
}: RecordsBodyProps): ReactNode {
  switch (layout) {
    case 'card':
      return <SingleRecord spec={spec} record={spec.records[0]!} statusField={statusField} library={library} />
    case 'board':
      return <RecordsBoard spec={spec} isWide={isWide} />
    case 'list':
      return <RecordsList spec={spec} isWide={isWide} selection={selection} />
    case 'table':
      return <RecordsTable spec={spec} isWide={isWide} selection={selection} userSort={userSort} onSort={onSort} />
  }
}

/** A single record tells how it stands in the header, if it can in a word. */
function statusForHeader({ fields, status }: RecordsSpec, { values }: ListedRecord) {
  const field = fieldByRole(fields, 'status')
  const value = field && values[field.key]
  if (!field || status === 'stale' || status === 'partial') return null
  if (typeof value !== 'object' || value === null || !('status' in value) || value.detail) return null
  const tone = value.tone === 'bad' ? 'fail' : value.tone === 'warn' ? 'warn' : 'neutral'
  return { field, text: value.status, tone } as const
}

function countText({ records, truncation, noun, order, fields }: RecordsSpec, userSort: SortOrder | null): string {
  const count =
    truncation && truncation.total !== null
      ? `${formatCount(truncation.shown)} of ${countWithNoun(truncation.total, noun.one, noun.many)}`
      : countWithNoun(records.length, noun.one, noun.many)
  const isOwnSort = userSort && (userSort.by !== order?.by || userSort.direction !== order.direction)
  const field = isOwnSort && fields.find(({ key }) => key === userSort.by)
  const sorting = field
    ? `by ${field.label}, ${userSort.direction === 'asc' ? 'ascending' : 'descending'}`
    : order?.description
  return sorting ? `${count} · ${sorting}` : count
}
