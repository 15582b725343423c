import type { FunnelSpec } from '#shared/records/cards/funnel.ts'
import { trimTrailingZeros, withSign } from '../format/numbers.ts'
import type { Direction } from '../kit/marks.tsx'

export interface FunnelStep {
  name: string
  count: number
  /** In percent of the first step. */
  ofFirst: number
  /** In percent of the step before; null where nobody could come from. */
  rate: number | null
  rateBefore: number | null
  lost: number
}

const share = (count: number, of: number | undefined) => (of ? (count / of) * 100 : null)

export function funnelSteps(steps: FunnelSpec['steps']): FunnelStep[] {
  return steps.map(({ name, count, previous_count }, index) => {
    const before = steps[index - 1]
    return {
      name,
      count,
      ofFirst: share(count, steps[0]!.count) ?? 0,
      rate: share(count, before?.count),
      rateBefore: previous_count === undefined ? null : share(previous_count, before?.previous_count),
      lost: before ? before.count - count : 0,
    }
  })
}

/** "8.7%", "48%", "–" */
export function formatShare(percent: number | null): string {
  return percent === null ? '–' : `${trimTrailingZeros(percent.toFixed(percent < 10 ? 1 : 0))}%`
}

/** The step after which the smallest part went on. In a funnel of two there is nothing to compare. */
export function largestDrop(steps: readonly FunnelStep[]): FunnelStep | null {
  if (steps.length <= 2) return null
  return steps.reduce<FunnelStep | null>(
    (worst, step) =>
      step.lost > 0 && step.rate !== null && (worst === null || step.rate < worst.rate!) ? step : worst,
    null,
  )
}

export interface RateChange {
  dir: Direction
  text: string
  hasFallen: boolean
}

/** Against the period before. Less than 2 points either way is noise. */
export function rateChange({ rate, rateBefore }: FunnelStep): RateChange | null {
  if (rate === null || rateBefore === null) return null
  const difference = Math.round((rate - rateBefore) * 10) / 10
  const points = `${trimTrailingZeros(Math.abs(difference).toFixed(1))} pts`
  return {
    dir: Math.abs(difference) < 2 ? 'flat' : difference > 0 ? 'up' : 'down',
    text: difference === 0 ? 'no change' : difference > 0 ? `+${points}` : withSign(difference, points),
    hasFallen: difference <= -2,
  }
}

export interface FunnelGroup {
  label: string
  /** The groups that this row sums up. */
  merged: string[]
  steps: FunnelStep[]
  /** Which of its steps are far below those of everybody. */
  isLow: boolean[]
}

const maxGroups = 6
const fewestPeople = 100

export function funnelGroups({ steps, breakdown }: FunnelSpec): FunnelGroup[] {
  const overall = funnelSteps(steps)
  const sorted = (breakdown?.groups ?? []).toSorted((first, second) => (second.counts[0] ?? 0) - (first.counts[0] ?? 0))
  const createGroup = (label: string, counts: readonly number[], merged: string[]): FunnelGroup => {
    const own = funnelSteps(steps.map(({ name }, index) => ({ name, count: counts[index]! })))
    const isLow = own.map(({ rate }, index) => {
      const usual = overall[index]!.rate
      return rate !== null && usual !== null && overall[index - 1]!.count >= fewestPeople && rate < usual / 2
    })
    return { label, merged, steps: own, isLow }
  }
  const kept = sorted.length > maxGroups ? sorted.slice(0, maxGroups - 1) : sorted
  const rest = sorted.slice(kept.length)
  const rows = kept.map(({ value, counts }) => createGroup(value, counts, []))
  if (rest.length === 0) return rows
  const sums = steps.map((_, index) => rest.reduce((sum, { counts }) => sum + counts[index]!, 0))
  return [
    ...rows,
    createGroup(
      `${rest.length} others`,
      sums,
      rest.map(({ value }) => value),
    ),
  ]
}
