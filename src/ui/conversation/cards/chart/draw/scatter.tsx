import { sameNumberFormat } from '#shared/checks.ts'
import { seriesTones } from '../model/series-data.ts'
import type { ChartLayout, ChartPanel } from '../scale/layout.ts'
import type { ScatterModel, ScatterPoint } from '../types.ts'
import { clampToPlot } from './bars.tsx'
import { HollowDots } from './lines.tsx'
import { dotsPath, type Point } from './paths.ts'

interface ScatterPlace {
  point: ScatterPoint
  at: Point
}

/** The points of a panel in pixels. */
export function scatterPlaces(model: ScatterModel, panel: ChartPanel, layout: ChartLayout): ScatterPlace[] {
  const [from] = model.domain
  const spread = Math.min(0.7 * (layout.x(from + model.smallestGap) - layout.x(from)), 30)
  return model.points.flatMap((point) => {
    const y = panel.y(point.y)
    if (y === null || !sameNumberFormat(model.units[point.series]!, panel.unit)) return []
    return [{ point, at: [layout.x(point.x) + point.jitter * spread, y] }]
  })
}

/** One path for all dots of a series, since an element for each takes three times as long to draw. */
export function ScatterPoints({
  model,
  panel,
  layout,
}: {
  model: ScatterModel
  panel: ChartPanel
  layout: ChartLayout
}) {
  const places = scatterPlaces(model, panel, layout)
  const drawn = [...new Set(model.points.map(({ series }) => series))]
  const size = model.smallestGap > 0 ? 4 : 5
  return drawn.map((series) => {
    const own = places.filter(({ point }) => point.series === series)
    const whiskers = own.map(({ point: { range }, at: [x] }) => {
      const [low, high] = (range ?? []).map((end) => panel.y(end))
      if (low === undefined || high === undefined || low === null || high === null) return ''
      return `M${x.toFixed(1)} ${clampToPlot(panel, high).toFixed(1)}V${clampToPlot(panel, low).toFixed(1)}`
    })
    return (
      <g key={series} data-tone={drawn.length > 1 ? seriesTones[series % seriesTones.length] : 'data'}>
        <path className="chart-line" strokeWidth={1.25} opacity={0.75} d={whiskers.join('')} />
        <path
          className="chart-dots"
          opacity={0.5}
          strokeWidth={size}
          d={dotsPath(own.map(({ point, at }) => (point.isIncomplete ? null : at)))}
        />
        <HollowDots points={own.map(({ point, at }) => (point.isIncomplete ? at : null))} size={size} />
      </g>
    )
  })
}
