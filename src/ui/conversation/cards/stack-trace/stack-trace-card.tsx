import type { ReactNode } from 'react'
import type { StackFrame, StackTraceSpec } from '#shared/records/cards/stack-trace.ts'
import { formatRelativeTime } from '../format/times.ts'
import { countWithNoun } from '../format/words.ts'
import { type DataCardProps, OrletCardFrame } from '../frame/card-frame.tsx'
import { CardLink } from '../frame/card-link.tsx'
import { CardInferenceChip } from '../kit/marks.tsx'
import { CardBody } from '../kit/surface.tsx'
import { Breadcrumbs } from './breadcrumbs.tsx'
import { FrameList } from './frame-list.tsx'
import { describeCommitTime } from './stack-trace-model.ts'
import './stack-trace.css'

/** One error that the agent read: where it was thrown, how often, and what happened before. */
export function OrletStackTraceCard({ spec, ...frame }: DataCardProps<StackTraceSpec>) {
  const { exception, chained = [], frames, symbolicated, occurrences, suspect_commit, breadcrumbs = [], source } = spec
  return (
    <OrletCardFrame {...frame} spec={spec} empty="The event has no frames.">
      <CardBody className="trace-head">
        <GroupHead type={exception.type} message={exception.message}>
          {exception.mechanism && <span className="card-quiet"> Caught by {exception.mechanism}</span>}
        </GroupHead>
        {occurrences && (
          <p className="card-facts">
            <span>{countWithNoun(occurrences.events, 'event')}</span>
            <span>{countWithNoun(occurrences.users, 'user')}</span>
            <span>first seen {formatRelativeTime(occurrences.first_seen, source.read_at)}</span>
            <span>last seen {formatRelativeTime(occurrences.last_seen, source.read_at)}</span>
          </p>
        )}
        {suspect_commit && <SuspectCommit spec={spec} commit={suspect_commit} />}
      </CardBody>
      <Group frames={frames} symbolicated={symbolicated} />
      {chained.map((cause, index) => (
        <Group key={index} frames={cause.frames} symbolicated={symbolicated}>
          <GroupHead type={cause.type} message={cause.message} isCause />
        </Group>
      ))}
      {breadcrumbs.length > 0 && <Breadcrumbs breadcrumbs={breadcrumbs} readAt={source.read_at} />}
    </OrletCardFrame>
  )
}

function GroupHead({
  type,
  message,
  isCause = false,
  children,
}: {
  type: string
  message: string
  isCause?: boolean
  children?: ReactNode
}) {
  return (
    <p className="trace-thrown">
      {isCause && <span className="card-muted">Caused by </span>}
      <b className="card-mono card-bad">{type}</b> {message}
      {children}
    </p>
  )
}

function Group({
  frames,
  symbolicated,
  children,
}: {
  frames: readonly StackFrame[]
  symbolicated: boolean
  children?: ReactNode
}) {
  return (
    <div className="trace-group">
      {children}
      {frames.length > 0 && <FrameList frames={frames} symbolicated={symbolicated} />}
    </div>
  )
}

function SuspectCommit({
  spec,
  commit,
}: {
  spec: StackTraceSpec
  commit: NonNullable<StackTraceSpec['suspect_commit']>
}) {
  return (
    <div className="trace-suspect">
      <p>
        <CardInferenceChip tone="amber">Suspect commit</CardInferenceChip>{' '}
        <CardLink href={commit.url} className="card-mono card-link-plain">
          {commit.sha}
        </CardLink>{' '}
        <b>{commit.message}</b>
      </p>
      <p className="card-muted">
        {commit.author} {describeCommitTime(commit, spec)}. This is orlet’s inference from the frames and the commit;
        the tool did not report a cause.
      </p>
    </div>
  )
}
