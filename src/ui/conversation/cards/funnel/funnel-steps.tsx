import type { FunnelSpec } from '#shared/records/cards/funnel.ts'
import { formatCount } from '../format/numbers.ts'
import { CardDelta, CardPill } from '../kit/marks.tsx'
import { CardStatusGlyph } from '../kit/status-glyph.tsx'
import { formatShare, type FunnelStep, largestDrop, rateChange } from './funnel-model.ts'

export function FunnelSteps({ spec, steps }: { spec: FunnelSpec; steps: readonly FunnelStep[] }) {
  const { previous_period, window } = spec
  const drop = largestDrop(steps)
  const firstBefore = spec.steps[0]?.previous_count
  const hasFallen = steps.some((step) => rateChange(step)?.hasFallen)
  return (
    <>
      <div aria-hidden="true" className="funnel-row funnel-head">
        <span className="card-grow">Step</span>
        <span className="funnel-count">People</span>
        <span className="funnel-rate">From step before</span>
      </div>
      <ol className="funnel-steps">
        {steps.map((step, index) => {
          const before = spec.steps[index]!.previous_count
          return (
            <li key={index}>
              <div className="funnel-row">
                <span className="funnel-index">{index + 1}</span>
                <span className="funnel-name">
                  <b>{step.name}</b>
                  {step === drop && <CardPill tone="plain">Largest drop</CardPill>}
                </span>
                <span className="funnel-count">
                  <span className="sr-only">people: </span>
                  {formatCount(step.count)}
                </span>
                <StepRate step={step} isFirst={index === 0} />
              </div>
              <div aria-hidden="true" className="funnel-bar">
                {index > 0 && <i data-before="" style={{ width: `${steps[index - 1]!.ofFirst}%` }} />}
                <i style={{ width: `${Math.max(0.5, step.ofFirst)}%` }} />
                {before !== undefined && !!firstBefore && (
                  <s style={{ insetInlineStart: `${Math.min(100, (before / firstBefore) * 100)}%` }} />
                )}
              </div>
              <StepDetail step={step} isFirst={index === 0} before={before} previousPeriod={previous_period} />
            </li>
          )
        })}
      </ol>
      {previous_period && firstBefore !== undefined && (
        <ul className="card-legend funnel-legend">
          <li>
            <i className="funnel-swatch" />
            {window ? `Reached the step ${window}` : 'Reached the step'}
          </li>
          <li>
            <s className="funnel-swatch" />
            {previous_period}
          </li>
          {hasFallen && (
            <li>
              <CardStatusGlyph status="warn" /> fell 2 points or more
            </li>
          )}
        </ul>
      )}
    </>
  )
}

function StepRate({ step, isFirst }: { step: FunnelStep; isFirst: boolean }) {
  if (isFirst) {
    return (
      <span className="funnel-rate">
        <span className="sr-only">first step</span>
      </span>
    )
  }
  const hasFallen = rateChange(step)?.hasFallen
  return (
    <span className={hasFallen ? 'funnel-rate funnel-fell' : 'funnel-rate'}>
      {hasFallen && <CardStatusGlyph status="warn" label="Fell" />}
      {formatShare(step.rate)}
      <span className="sr-only">{step.rate === null ? ' nobody reached the step before' : ' of the step before'}</span>
    </span>
  )
}

function StepDetail({
  step,
  isFirst,
  before,
  previousPeriod,
}: {
  step: FunnelStep
  isFirst: boolean
  before: number | undefined
  previousPeriod: string | undefined
}) {
  if (isFirst) {
    if (before === undefined || !previousPeriod) return null
    return (
      <p className="funnel-detail">
        {formatCount(before)} in {previousPeriod.toLowerCase()}
      </p>
    )
  }
  const change = rateChange(step)
  return (
    <p className="card-facts funnel-detail">
      <span>{formatCount(step.lost)} stopped here</span>
      <span>{formatShare(step.ofFirst)} of step 1</span>
      {change && (
        <span>
          was {formatShare(step.rateBefore)} <CardDelta dir={change.dir}>{change.text}</CardDelta>
        </span>
      )}
    </p>
  )
}
