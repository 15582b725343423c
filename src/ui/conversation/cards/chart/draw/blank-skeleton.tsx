import type { ChartSpec } from '#shared/records/cards/chart.ts'
import { barPath } from './paths.ts'

const heights = [0.42, 0.5, 0.46, 0.58, 0.52, 0.64, 0.6, 0.7, 0.66, 0.74, 0.8, 0.72]

/** Keeps the place of a chart that has nothing to draw. */
export function BlankChartSkeleton({ spec: { problem, source }, width }: { spec: ChartSpec; width: number }) {
  const slot = width / heights.length
  const barWidth = Math.min(30, slot * 0.62)
  const path = heights
    .map((height, index) => barPath((index + 0.5) * slot - barWidth / 2, barWidth, 150, 150 - 140 * height))
    .join('')
  return (
    <>
      <p className="card-figure">
        <strong>–</strong>
      </p>
      <div className="chart-blank">
        <svg aria-hidden="true" width={width} height={150} viewBox={`0 0 ${width} 150`}>
          <path d={path} />
        </svg>
        <span className="card-status-pill">No data</span>
      </div>
      <b>{problem?.title ?? 'No data in this range'}</b>
      <p className="card-muted">
        {problem?.detail ?? `${source.tool} returned no values.`} The grey bars are placeholders, not data.
      </p>
    </>
  )
}
