import { formatCount } from '../../format/numbers.ts'
import type { ChartLayout } from '../scale/layout.ts'
import type { ScatterModel, SeriesModel } from '../types.ts'
import { ChartDrawing } from './chart-drawing.tsx'
import { InteractiveChart } from './interactive-chart.tsx'
import { ChartLegend } from './legend.tsx'

interface SeriesChartProps {
  heading: string
  model: SeriesModel | ScatterModel
  layout: ChartLayout
  timeZone: string | undefined
}

export function SeriesChart({ heading, model, layout, timeZone }: SeriesChartProps) {
  return (
    <>
      <ChartLegend model={model} layout={layout} />
      {model.form === 'scatter' ? (
        <div
          role="img"
          aria-label={`${heading}: ${formatCount(model.points.length)} points. The values are in the table.`}
          className="chart-reader"
        >
          <ChartDrawing layout={layout} model={model} />
        </div>
      ) : (
        <InteractiveChart heading={heading} model={model} layout={layout} timeZone={timeZone} />
      )}
    </>
  )
}
