import type { Inference } from '#shared/checks.ts'
import { CardInferenceChip } from '../kit/marks.tsx'
import { inferenceChipTones } from '../kit/tones.ts'

/** What the agent concluded, each with its evidence. */
export function CardInferenceList({ items }: { items: readonly Inference[] | undefined }) {
  return items?.map(({ text, evidence, tone = 'neutral' }, index) => (
    <p key={index} className="card-inference">
      <CardInferenceChip tone={inferenceChipTones[tone]}>{text}</CardInferenceChip> {evidence}
    </p>
  ))
}
