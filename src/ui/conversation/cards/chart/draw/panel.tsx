import { useId } from 'react'
import type { ChartLayout, ChartPanel } from '../scale/layout.ts'
import type { ScatterModel, SeriesModel } from '../types.ts'
import { SideBySideBars, StackedBars } from './bars.tsx'
import { ComparisonTicks, ForecastConnector, LineSeries, pointsOf, StackedAreas } from './lines.tsx'
import type { Point } from './paths.ts'
import { ScatterPoints, scatterPlaces } from './scatter.tsx'
import { Thresholds } from './thresholds.tsx'

interface PanelDrawingProps {
  panel: ChartPanel
  layout: ChartLayout
  model: SeriesModel | ScatterModel
}

export function PanelDrawing({ panel, layout, model }: PanelDrawingProps) {
  const clipId = useId()
  const { plotLeft, plotRight, isClipped } = layout
  return (
    <>
      {panel.caption && (
        <text x={0} y={panel.top + 11}>
          {panel.caption}
        </text>
      )}
      <Gridlines panel={panel} layout={layout} />
      {isClipped && (
        <clipPath id={clipId}>
          <rect
            x={plotLeft - 4}
            y={panel.plotTop - 1}
            width={plotRight - plotLeft + 8}
            height={panel.plotBottom - panel.plotTop + 2}
          />
        </clipPath>
      )}
      <g clipPath={isClipped ? `url(#${clipId})` : undefined}>
        {model.form === 'scatter' ? (
          <ScatterPoints panel={panel} layout={layout} model={model} />
        ) : (
          <SeriesMarks panel={panel} layout={layout} model={model} />
        )}
      </g>
      {panel.thresholds.length > 0 && (
        <Thresholds panel={panel} layout={layout} points={drawnPoints({ panel, layout, model })} />
      )}
    </>
  )
}

function Gridlines({ panel, layout: { plotLeft, plotRight } }: { panel: ChartPanel; layout: ChartLayout }) {
  return panel.scale.ticks.map((tick, index) => {
    const y = panel.y(tick)
    if (y === null) return null
    // Lines of one pixel are sharp between two pixels.
    const line = Math.floor(y) + 0.5
    return (
      <g key={tick}>
        <path
          className="chart-grid"
          data-zero={(tick === 0 && panel.scale.low < 0) || undefined}
          d={`M${plotLeft} ${line}H${plotRight}`}
        />
        <text x={plotLeft - 8} y={y + 4} textAnchor="end">
          {panel.tickTexts[index]}
        </text>
      </g>
    )
  })
}

function SeriesMarks({ panel, layout, model }: PanelDrawingProps & { model: SeriesModel }) {
  const place = { panel, layout }
  const stacked = panel.series.filter(({ isStacked }) => isStacked)
  const bars = panel.series.filter(({ drawing, isStacked }) => drawing === 'bar' && !isStacked)
  const others = panel.series.filter((line) => !line.isStacked && line.drawing !== 'bar')
  return (
    <>
      {stacked.length > 0 && (stacked[0]!.drawing === 'bar' ? <StackedBars {...place} /> : <StackedAreas {...place} />)}
      {bars.length > 0 && <SideBySideBars {...place} />}
      {others.map((line) =>
        line.drawing === 'tick' ? (
          <ComparisonTicks key={line.name} line={line} {...place} />
        ) : (
          <g key={line.name}>
            {line.drawing === 'dots' && <ForecastConnector line={line} {...place} />}
            <LineSeries line={line} density={model.density} {...place} />
          </g>
        ),
      )}
    </>
  )
}

function drawnPoints({ panel, layout, model }: PanelDrawingProps): Point[] {
  if (model.form === 'scatter') return scatterPlaces(model, panel, layout).map(({ at }) => at)
  return panel.series
    .filter(({ isStacked }) => !isStacked)
    .flatMap(({ values }) => pointsOf(values, { panel, layout }))
    .filter((point) => point !== null)
}
