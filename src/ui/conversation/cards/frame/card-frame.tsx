import { type ComponentProps, type ReactNode, useId, useState } from 'react'
import type { CardSpec } from '#shared/records/cards/head.ts'
import { formatCount } from '../format/numbers.ts'
import { formatFullTimestamp } from '../format/times.ts'
import { CardIcon } from '../kit/icon.tsx'
import { CardStatusPill } from '../kit/marks.tsx'
import {
  CardBanner,
  CardBody,
  CardHeader,
  CardNotice,
  CardSubheading,
  CardSurface,
  CardTitle,
  newWindow,
} from '../kit/surface.tsx'
import { linkClicks, type OpenLink } from './card-link.tsx'
import { CardInferenceList } from './inference-list.tsx'

/** What every data card gets from the message that it stands in. */
export interface DataCardProps<Spec> {
  spec: Spec
  /** The address of the tool's logo. */
  sourceIcon?: string | undefined
  onOpenLink?: OpenLink | undefined
}

type Head = Omit<CardSpec, 'kind'>

export interface CardFrameProps
  extends DataCardProps<Head>, Pick<ComponentProps<'section'>, 'className' | 'ref' | 'children'> {
  /** In place of the frame's own "Out of date" or "Incomplete". */
  pill?: ReactNode
  count?: ReactNode
  /** Says in words that there is nothing. */
  empty?: string
  /** Stands in place of the whole empty state. */
  blank?: ReactNode
  /** Stands in place of the footnote. */
  footer?: ReactNode
  /** The body says itself what is missing. */
  partialInBody?: boolean
}

/** The one frame of all data cards: where it comes from, what it says, the content, one foot. */
export function OrletCardFrame({
  spec,
  sourceIcon,
  onOpenLink,
  pill,
  count,
  empty,
  blank,
  footer,
  partialInBody = false,
  children,
  ...surface
}: CardFrameProps) {
  const titleId = useId()
  const { source, heading, subheading, status = 'ok', problem, inference, truncation, footnote } = spec
  const hasData = status !== 'error' && status !== 'empty'
  return (
    <CardSurface {...surface} aria-labelledby={titleId} onClick={linkClicks(onOpenLink)}>
      <CardHeader
        tool={source.tool}
        icon={sourceIcon && <SourceIcon key={sourceIcon} tool={source.tool} src={sourceIcon} />}
        path={source.path}
        readAt={source.read_at}
        href={source.url}
        status={hasData && (pill ?? <DataStatusPill status={status} />)}
      />
      <CardTitle id={titleId} count={count}>
        {heading}
      </CardTitle>
      {subheading && <CardSubheading>{subheading}</CardSubheading>}
      {status === 'stale' && <StaleBanner spec={spec} />}
      {status === 'partial' && !partialInBody && (
        <div className="card-notes">
          <PartialBanner spec={spec} />
        </div>
      )}
      {status === 'error' && <CardError spec={spec} />}
      {status === 'empty' &&
        (blank ?? (
          <CardBody>
            <p className="card-muted">{[empty, problem?.detail].filter(Boolean).join(' ')}</p>
          </CardBody>
        ))}
      {hasData && children}
      {inference && inference.length > 0 && (
        <div className="card-notes card-notes-last">
          <CardInferenceList items={inference} />
        </div>
      )}
      {truncation && <CardTruncation truncation={truncation} source={source} />}
      {footer ?? <CardFootnote>{footnote}</CardFootnote>}
    </CardSurface>
  )
}

/** The logo of the tool. One that doesn't load gives way to the tool's own icon. */
export function SourceIcon({ tool, src }: { tool: string; src: string }) {
  const [hasFailed, setFailed] = useState(false)
  if (hasFailed) return <CardIcon name={tool} size={16} />
  return <img src={src} alt="" width={16} height={16} onError={() => setFailed(true)} />
}

export function DataStatusPill({ status }: { status: CardSpec['status'] }) {
  if (status === 'stale') return <CardStatusPill tone="warn">Out of date</CardStatusPill>
  return status === 'partial' && <CardStatusPill tone="warn">Incomplete</CardStatusPill>
}

type Problem = Pick<CardSpec, 'source' | 'problem'>

export function StaleBanner({ spec: { source, problem } }: { spec: Problem }) {
  return (
    <div className="card-notes">
      <CardBanner tone="amber">
        <b>{source.tool} has changed since this was read.</b>{' '}
        {problem?.detail ?? (
          <>
            What is below is as of <time dateTime={source.read_at}>{formatFullTimestamp(source.read_at)}</time>.
          </>
        )}
      </CardBanner>
    </div>
  )
}

export function PartialBanner({ spec: { source, problem } }: { spec: Problem }) {
  return (
    <CardBanner tone="amber">
      <b>{problem ? `${problem.title}.` : 'Incomplete.'}</b>{' '}
      {problem ? problem.detail : `Some of it is missing from what ${source.tool} returned.`}
    </CardBanner>
  )
}

export function CardError({ spec: { source, problem } }: { spec: Problem }) {
  return (
    <CardBody>
      <CardBanner>
        <b>{problem?.title ? `${problem.title}.` : `Could not read ${source.tool}.`}</b> {problem?.detail}
        {problem?.tool_message && (
          <code>
            {source.tool}: {problem.tool_message}
          </code>
        )}
      </CardBanner>
    </CardBody>
  )
}

export function CardTruncation({
  truncation: { shown, total, noun, reason },
  source,
}: {
  truncation: NonNullable<CardSpec['truncation']>
  source: Pick<CardSpec['source'], 'tool' | 'url'>
}) {
  const action = (
    <a href={source.url} {...newWindow} className="card-link">
      All in {source.tool}
    </a>
  )
  return (
    <CardNotice action={action}>
      Showing <b>{formatCount(shown)}</b> of <b>{total === null ? 'more' : formatCount(total)}</b> {noun}. {reason}
    </CardNotice>
  )
}

export function CardFootnote({ children }: { children?: ReactNode }) {
  return children ? <p className="card-footnote">{children}</p> : <div className="card-spacer" />
}
