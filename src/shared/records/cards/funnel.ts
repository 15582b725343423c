import { acceptedBy, areDistinct, count, text, z } from '../../schema.ts'
import { cardHead, explainsError, hasCardContent } from './head.ts'

const funnelShape = z.strictObject({
  ...cardHead,
  kind: z.literal('funnel'),
  window: text(80).optional(),
  steps: z.array(z.strictObject({ name: text(120), count, previous_count: count.optional() })).max(20),
  breakdown: z
    .strictObject({
      property: text(120),
      groups: z
        .array(z.strictObject({ value: text(120), counts: z.array(count).max(20) }))
        .min(1)
        .max(50),
    })
    .optional(),
  previous_period: text(80).optional(),
})
export type FunnelSpec = z.infer<typeof funnelShape>

const funnelSpec = funnelShape
  .refine(explainsError)
  .refine((spec) => hasCardContent(spec, spec.steps.length > 0))
  .refine(({ steps }) => steps.length !== 1 && neverRises(steps.map((step) => step.count)))
  .refine(comparesWholePeriod)
  .refine(({ steps, breakdown }) => {
    const groups = breakdown?.groups ?? []
    return (
      areDistinct(groups.map(({ value }) => value)) &&
      groups.every(({ counts }) => counts.length === steps.length && neverRises(counts))
    )
  })

function neverRises(counts: readonly number[]): boolean {
  return counts.every((value, index) => index === 0 || value <= counts[index - 1]!)
}

function comparesWholePeriod({ steps, breakdown, previous_period }: FunnelSpec): boolean {
  const previous = steps.map((step) => step.previous_count).filter((value) => value !== undefined)
  if (previous.length === 0) return previous_period === undefined
  return previous.length === steps.length && neverRises(previous) && previous_period !== undefined && !breakdown
}

export function validateFunnelSpec(value: unknown): FunnelSpec | null {
  return acceptedBy(funnelSpec, value)
}
