import type { NumberFormat } from '#shared/checks.ts'

export interface ValueScale {
  low: number
  high: number
  ticks: readonly number[]
  /** From 0 at the low end to 1 at the high one; null for what can't be drawn. */
  position(value: number): number | null
}

const second = 1000
const minute = 60 * second
const hour = 60 * minute
const day = 24 * hour
const durationSteps = [
  ...[1, 2, 5, 10, 20, 50, 100, 200, 500],
  ...[1, 2, 5, 10, 15, 30].map((count) => count * second),
  ...[1, 2, 5, 10, 15, 30].map((count) => count * minute),
  ...[1, 2, 3, 6, 12].map((count) => count * hour),
  ...[1, 2, 7].map((count) => count * day),
]
const byteSteps = [1, 2, 5, 10, 20, 50, 100, 200, 500, 1024]

/** The next round step in the steps that the unit is counted in. */
export function niceTickStep(raw: number, unit: NumberFormat): number {
  if (unit.kind === 'duration') {
    const base = unit.base === 's' ? 1000 : 1
    const step = durationSteps.find((candidate) => candidate / base >= raw)
    if (step !== undefined) return step / base
  }
  if (unit.kind === 'bytes' && raw >= 1024) {
    const power = 1024 ** Math.floor(Math.log2(raw) / 10)
    return power * byteSteps.find((factor) => power * factor >= raw)!
  }
  const power = 10 ** Math.floor(Math.log10(raw))
  return power * ([1, 2, 5].find((factor) => power * factor >= raw * (1 - 1e-9)) ?? 10)
}

const clean = (value: number) => Number(value.toPrecision(12))

/** A scale that begins and ends at a round value. */
export function niceScale(low: number, highest: number, unit: NumberFormat, steps = 4): ValueScale {
  const isFlat = highest - low <= Math.max(Math.abs(low), Math.abs(highest)) * 1e-9
  const high = isFlat ? low + Math.max(1, Math.abs(low) * 1e-6) : highest
  const step = niceTickStep((high - low) / steps, unit)
  const first = Math.floor(low / step + 1e-9)
  const start = clean(first * step)
  const end = clean(Math.ceil(high / step - 1e-9) * step)
  const count = Math.min(50, Math.round((end - start) / step))
  return {
    low: start,
    high: end,
    // Counted in steps: a sum would come close to 0, and not be it.
    ticks: Array.from({ length: count + 1 }, (_, index) => clean((first + index) * step)),
    position: (value) => (value - start) / (end - start),
  }
}

/** One gridline for each power of ten. */
export function logScale(lowestPositive: number, highest: number): ValueScale {
  const top = highest > 0 ? highest : 1
  const bottom = lowestPositive > 0 && lowestPositive < top ? lowestPositive : top / 10
  const from = Math.floor(Math.log10(bottom) + 1e-9)
  const to = Math.log10(top * 1.3)
  return {
    low: 10 ** from,
    high: 10 ** to,
    ticks: Array.from({ length: Math.floor(to) - from + 1 }, (_, index) => clean(10 ** (from + index))),
    position: (value) => (value > 0 ? (Math.log10(value) - from) / (to - from) : null),
  }
}
