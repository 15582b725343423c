import type { FunnelSpec } from '#shared/records/cards/funnel.ts'
import { formatCount } from '../format/numbers.ts'
import { type DataCardProps, OrletCardFrame } from '../frame/card-frame.tsx'
import { CardBody } from '../kit/surface.tsx'
import { FunnelBreakdown } from './funnel-breakdown.tsx'
import { formatShare, funnelSteps } from './funnel-model.ts'
import { FunnelSteps } from './funnel-steps.tsx'
import './funnel.css'

/** How many people went on from step to step. */
export function OrletFunnelCard({ spec, ...frame }: DataCardProps<FunnelSpec>) {
  const steps = funnelSteps(spec.steps)
  const first = steps[0]
  const last = steps.at(-1)
  return (
    <OrletCardFrame {...frame} spec={spec} empty="No one reached the first step.">
      <CardBody>
        {first && last && (
          <p className="card-figure">
            <strong>{formatShare(last.ofFirst)}</strong>
            <span>
              of {formatCount(first.count)} got from “{first.name}” to “{last.name}” {spec.window}
            </span>
          </p>
        )}
        {spec.breakdown ? <FunnelBreakdown spec={spec} steps={steps} /> : <FunnelSteps spec={spec} steps={steps} />}
      </CardBody>
    </OrletCardFrame>
  )
}
