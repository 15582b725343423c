import type { FunnelSpec } from '#shared/records/cards/funnel.ts'
import { formatCount } from '../format/numbers.ts'
import { joinWithAnd } from '../format/words.ts'
import { SidewaysScroll } from '../frame/sideways-scroll.tsx'
import { CardStatusGlyph } from '../kit/status-glyph.tsx'
import { formatShare, funnelGroups, type FunnelStep } from './funnel-model.ts'

/** A row for each group, with the same steps as everybody. */
export function FunnelBreakdown({ spec, steps }: { spec: FunnelSpec; steps: readonly FunnelStep[] }) {
  const groups = funnelGroups(spec)
  const property = spec.breakdown!.property
  return (
    <>
      <SidewaysScroll label="more steps" className="funnel-table">
        <table aria-label={`Funnel by ${property}`}>
          <thead>
            <tr>
              <th scope="col">{property}</th>
              {steps.map(({ name }, index) => (
                <th key={index} scope="col">
                  {name}
                </th>
              ))}
              <th scope="col">Start to end</th>
            </tr>
          </thead>
          <tbody>
            {groups.map(({ label, merged, steps: own, isLow }, index) => (
              <GroupRow key={index} label={label} merged={merged} steps={own} isLow={isLow} />
            ))}
          </tbody>
          <tfoot>
            <GroupRow label="All" merged={[]} steps={steps} isLow={[]} />
          </tfoot>
        </table>
      </SidewaysScroll>
      <p className="card-fine">
        Each step shows the share of the step before, with the people under it.
        {groups.some(({ merged }) => merged.length > 0) && ' The 5 largest groups are shown; the rest are summed.'}
        {groups.some(({ isLow }) => isLow.includes(true)) && (
          <>
            {' '}
            <CardStatusGlyph status="warn" size={12} /> marks a rate under half of the rate for all groups, where at
            least 100 people reached the step before.
          </>
        )}
      </p>
    </>
  )
}

function GroupRow({
  label,
  merged,
  steps,
  isLow,
}: {
  label: string
  merged: readonly string[]
  steps: readonly FunnelStep[]
  isLow: readonly boolean[]
}) {
  const whole = steps.at(-1)?.ofFirst ?? 0
  return (
    <tr>
      <th scope="row">
        {label}
        {merged.length > 0 && <small>{joinWithAnd(merged)}</small>}
      </th>
      {steps.map((step, index) =>
        index === 0 ? (
          <td key={index}>{formatCount(step.count)}</td>
        ) : (
          <td key={index}>
            <b className={isLow[index] ? 'funnel-fell' : ''}>
              {isLow[index] && <CardStatusGlyph status="warn" label="Low" size={12} />}
              {formatShare(step.rate)}
            </b>
            <small>{formatCount(step.count)}</small>
          </td>
        ),
      )}
      <td>
        <b>{formatShare(whole)}</b>
        <span aria-hidden="true" className="funnel-whole">
          <i style={{ width: `${Math.max(1, whole)}%` }} />
        </span>
      </td>
    </tr>
  )
}
