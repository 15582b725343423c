import { useState } from 'react'
import type { RunSpec } from '#shared/records/cards/run.ts'
import { formatDuration } from '../format/numbers.ts'
import { formatTimestamp } from '../format/times.ts'
import { type DataCardProps, OrletCardFrame } from '../frame/card-frame.tsx'
import { FoldChevron } from '../frame/card-fold.tsx'
import { CardLink } from '../frame/card-link.tsx'
import { CardStatusPill } from '../kit/marks.tsx'
import { describeFolded, foldSteps, runStatuses, stepDuration } from './run-model.ts'
import { TopStep } from './run-steps.tsx'
import './run.css'

/** A run of checks that the agent read: what failed or still goes on, and the rest in one line. */
export function OrletRunCard({ spec, ...frame }: DataCardProps<RunSpec>) {
  const { run, steps, source } = spec
  const { label, pill } = runStatuses[run.status]
  const [openSteps, setOpenSteps] = useState<ReadonlySet<string>>(
    () => new Set(steps.filter(({ status }) => status === 'failed').map(({ id }) => id)),
  )
  const [showsAll, setShowsAll] = useState(false)
  const { shown, folded } = foldSteps(steps)
  const longest = Math.max(1, ...steps.map((step) => stepDuration(step, source.read_at) ?? 0))

  const toggle = (id: string, isOpen: boolean) =>
    setOpenSteps((before) => {
      const next = new Set(before)
      if (isOpen) next.add(id)
      else next.delete(id)
      return next
    })
  const list = (listed: typeof steps) => (
    <ol className="run-steps">
      {listed.map((step) => (
        <TopStep
          key={step.id}
          step={step}
          source={source}
          longest={longest}
          isOpen={openSteps.has(step.id)}
          onToggle={toggle}
        />
      ))}
    </ol>
  )
  return (
    <OrletCardFrame
      {...frame}
      spec={spec}
      pill={<CardStatusPill tone={pill}>{label}</CardStatusPill>}
      empty="The run has no steps."
    >
      <RunFacts run={run} readAt={source.read_at} />
      {list([...shown])}
      {folded.length > 0 && (
        <>
          <button
            type="button"
            aria-expanded={showsAll}
            className="card-fold run-fold"
            onClick={() => setShowsAll(!showsAll)}
          >
            <FoldChevron />
            {showsAll ? 'Hide' : 'Show'} the other {folded.length}
            <span className="card-quiet">{describeFolded(folded)}</span>
          </button>
          {showsAll && list([...folded])}
        </>
      )}
    </OrletCardFrame>
  )
}

function RunFacts({
  run: { name, trigger, commit, started_at, duration_s },
  readAt,
}: Pick<RunSpec, 'run'> & { readAt: string }) {
  return (
    <p className="card-facts run-facts">
      <b>{name}</b>
      {trigger && <span>{trigger}</span>}
      {commit && (
        <span>
          <CardLink href={commit.url} className="card-mono card-link-plain">
            {commit.sha}
          </CardLink>{' '}
          {commit.message}
        </span>
      )}
      <span>started {formatTimestamp(started_at, readAt)}</span>
      {duration_s !== undefined && <span>took {formatDuration(duration_s * 1000)}</span>}
    </p>
  )
}
