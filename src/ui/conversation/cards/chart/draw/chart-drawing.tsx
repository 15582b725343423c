import { memo } from 'react'
import type { ChartLayout } from '../scale/layout.ts'
import type { ScatterModel, SeriesModel } from '../types.ts'
import { placeMarkerLabels } from './markers.ts'
import { PanelDrawing } from './panel.tsx'

interface ChartDrawingProps {
  layout: ChartLayout
  model: SeriesModel | ScatterModel
  /** The key that is being read. */
  selected?: number | null
}

/** The drawing of a chart. It is for the eye only: the values can be read one by one, and in the table. */
export function ChartDrawing({ layout, model, selected = null }: ChartDrawingProps) {
  const { width, height, slot, panels, markers } = layout
  const top = panels[0]!.plotTop - 6
  const bottom = panels.at(-1)!.plotBottom
  return (
    <svg aria-hidden="true" width={width} height={height} viewBox={`0 0 ${width} ${height}`} className="chart-drawing">
      {markers.map(
        ({ x, xEnd }, index) =>
          xEnd > x && (
            <rect
              key={index}
              className="chart-period"
              x={x}
              y={top}
              width={Math.max(2, xEnd - x)}
              height={bottom - top}
            />
          ),
      )}
      {selected !== null && (
        <rect
          className="chart-well"
          x={layout.keyX(selected) - slot / 2}
          y={2}
          width={slot}
          height={bottom - 2}
          rx={Math.min(4, slot / 2)}
        />
      )}
      <Marks layout={layout} model={model} />
    </svg>
  )
}

/** All that stays as it is while somebody reads the chart. */
const Marks = memo(function Marks({ layout, model }: Omit<ChartDrawingProps, 'selected'>) {
  return (
    <>
      {layout.panels.map((panel, index) => (
        <PanelDrawing key={index} panel={panel} layout={layout} model={model} />
      ))}
      <MarkerLines layout={layout} />
      <XTicks layout={layout} />
      {model.form === 'scatter' && model.axis.label && (
        <text x={(layout.plotLeft + layout.plotRight) / 2} y={layout.height - 3} textAnchor="middle">
          {model.axis.label}
        </text>
      )}
    </>
  )
})

function MarkerLines({ layout }: { layout: ChartLayout }) {
  const { panels, markers } = layout
  const top = panels[0]!.plotTop - 6
  const labels = placeMarkerLabels(markers, panels[0]!.caption, layout)
  return markers.map(({ annotation: { label, kind }, x, xEnd }, index) => {
    const place = labels[index]
    const line = Math.floor(x) + 0.5
    return (
      <g key={index}>
        {xEnd === x && (
          <path className="chart-marker" data-kind={kind} d={`M${line} ${top}V${panels.at(-1)!.plotBottom}`} />
        )}
        {place && (
          <text className="chart-label" data-kind={kind} x={place.x} y={top - 5} textAnchor={place.anchor}>
            {label}
          </text>
        )}
      </g>
    )
  })
}

function XTicks({ layout: { width, plotLeft, plotRight, panels, xTicks } }: { layout: ChartLayout }) {
  const y = panels.at(-1)!.plotBottom + 17
  let end = -Infinity
  return xTicks.map(({ x, text }, index) => {
    const textWidth = text.length * 6
    const left = Math.max(-4, Math.min(width - textWidth + 4, x - textWidth / 2))
    if (x < plotLeft - 1 || x > plotRight + 1 || left < end + 10) return null
    end = left + textWidth
    return (
      <text key={index} x={left + textWidth / 2} y={y} textAnchor="middle">
        {text}
      </text>
    )
  })
}
