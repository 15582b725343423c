import type { ChartLayout, ChartPanel } from '../scale/layout.ts'
import type { Point } from './paths.ts'

interface Place {
  x: number
  y: number
  anchor: 'start' | 'end'
}

const letterWidth = 6.2

/** The first place beside the line that no point is in. When all are taken, the first. */
export function placeThresholdLabel(
  label: string,
  line: number,
  points: readonly Point[],
  { plotLeft, plotRight }: Pick<ChartLayout, 'plotLeft' | 'plotRight'>,
): Place {
  const width = label.length * letterWidth
  const places: (Place & { from: number; isAbove: boolean })[] = []
  for (const anchor of ['end', 'start'] as const) {
    const x = anchor === 'end' ? plotRight : plotLeft + 4
    const from = anchor === 'end' ? x - width : x
    places.push({ x, from, anchor, y: line - 5, isAbove: true }, { x, from, anchor, y: line + 13, isAbove: false })
  }
  const isFree = ({ from, isAbove }: (typeof places)[number]) =>
    points.every(([x, y]) => {
      const distance = isAbove ? line - y : y - line
      return x < from - 3 || x > from + width + 3 || distance < 2 || distance > 17
    })
  const { x, y, anchor } = places.find(isFree) ?? places[0]!
  return { x, y, anchor }
}

export function Thresholds({
  panel,
  layout,
  points,
}: {
  panel: ChartPanel
  layout: ChartLayout
  points: readonly Point[]
}) {
  const taken = [...points]
  return panel.thresholds.map(({ value, label, tone }, index) => {
    const y = panel.y(value)
    if (y === null || y < panel.plotTop - 0.5 || y > panel.plotBottom + 0.5) return null
    const place = placeThresholdLabel(label, y, taken, layout)
    // The next one shall not cover it.
    const width = label.length * letterWidth * (place.anchor === 'end' ? -1 : 1)
    for (const part of [0, 0.5, 1]) taken.push([place.x + width * part, place.y - 4])
    return (
      <g key={index} data-tone={tone}>
        <path className="chart-threshold" d={`M${layout.plotLeft} ${y}H${layout.plotRight}`} />
        <text className="chart-label chart-threshold-label" x={place.x} y={place.y} textAnchor={place.anchor}>
          {label}
        </text>
      </g>
    )
  })
}
