import { writeValue } from '../readout.ts'
import { createKeyLabels } from '../scale/axis-keys.ts'
import type { KeyedModel } from '../types.ts'
import { dotsPath, linePath, type Points } from './paths.ts'

const grainNames = { minute: '', hour: 'hourly ', day: 'daily ', week: 'weekly ', month: 'monthly ' }

/** How a number came about, in a line without a scale. */
export function NumberTrend({ model, timeZone }: { model: KeyedModel; timeZone: string | undefined }) {
  const { series, keys, axis } = model
  const line = series.find(({ role }) => role === 'primary') ?? series[0]!
  const known = [...keys.keys()].filter((index) => (line.values[index] ?? null) !== null)
  if (known.length < 2) return null
  const values = known.map((index) => line.values[index]!)
  const lowest = Math.min(...values)
  const range = Math.max(...values) - lowest || 1
  const points: Points = line.values.map((value, index) =>
    value === null ? null : [4 + (index / (keys.length - 1)) * 212, 34 - ((value - lowest) / range) * 28],
  )
  const labels = createKeyLabels(keys, axis, timeZone)
  const [first, last] = [known[0]!, known.at(-1)!]
  const kind = axis.grain ? grainNames[axis.grain] : ''
  return (
    <div data-tone="data" className="chart-trend">
      <svg aria-hidden="true" width={220} height={40} viewBox="0 0 220 40">
        <path className="chart-line" strokeWidth={2} d={linePath(points)} />
        <path className="chart-dots" strokeWidth={6} d={dotsPath([points[line.last] ?? null])} />
      </svg>
      <p>
        {known.length} {kind}values, {labels.long(keys[first]!)} to {labels.long(keys[last]!)}: from{' '}
        {writeValue(values[0], line)} to {writeValue(values.at(-1), line)}. The line shows shape only; its scale does
        not start at zero.
      </p>
    </div>
  )
}
