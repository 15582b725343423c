import { type KeyboardEvent, type PointerEvent, useMemo, useState } from 'react'
import { readKey } from '../readout.ts'
import { createKeyLabels } from '../scale/axis-keys.ts'
import type { ChartLayout } from '../scale/layout.ts'
import type { SeriesModel } from '../types.ts'
import { ChartDrawing } from './chart-drawing.tsx'
import { LegendSwatch, swatchOf } from './swatch.tsx'

interface InteractiveChartProps {
  heading: string
  model: SeriesModel
  layout: ChartLayout
  timeZone: string | undefined
}

/** A chart whose values are read with the pointer or the arrow keys, one key at a time. */
export function InteractiveChart({ heading, model, layout, timeZone }: InteractiveChartProps) {
  const [chosen, setChosen] = useState<number | null>(null)
  const { keys, axis, density } = model
  const count = keys.length
  const selected = chosen !== null && chosen < count ? chosen : null
  const labels = useMemo(() => createKeyLabels(keys, axis, timeZone), [keys, axis, timeZone])

  const moves: Record<string, () => number | null> = {
    ArrowRight: () => (selected === null ? 0 : Math.min(count - 1, selected + 1)),
    ArrowLeft: () => (selected === null ? count - 1 : Math.max(0, selected - 1)),
    Home: () => 0,
    End: () => count - 1,
    Escape: () => null,
  }
  const onKeyDown = (event: KeyboardEvent) => {
    const move = moves[event.key]
    const hasModifier = event.metaKey || event.ctrlKey || event.altKey || event.shiftKey
    // Without a value to leave, Escape is for whatever is around the chart.
    if (!move || hasModifier || (event.key === 'Escape' && selected === null)) return
    event.preventDefault()
    event.stopPropagation()
    setChosen(move())
  }
  /** One surface that reckons from the pointer: a cell for each of a thousand keys would take long to draw. */
  const selectAt = ({ clientX, currentTarget }: PointerEvent) => {
    const { left, width } = currentTarget.getBoundingClientRect()
    const place = Math.floor(((clientX - left) / width) * count)
    setChosen(Math.max(0, Math.min(count - 1, place)))
  }
  const reading = selected === null ? null : readKey(selected, model, layout, labels)
  return (
    <>
      <div
        role="group"
        tabIndex={0}
        data-reads-keys
        aria-label={`${heading} chart, ${count} ${density ? 'spans' : 'points'}. Left and right arrow keys read each one. The same values are in the table.`}
        onKeyDown={onKeyDown}
        className="chart-reader"
      >
        <ChartDrawing layout={layout} model={model} selected={selected} />
        <div
          className="chart-surface"
          style={{ insetInlineStart: layout.plotLeft, width: layout.plotRight - layout.plotLeft }}
          onPointerMove={selectAt}
          onPointerDown={selectAt}
        />
      </div>
      <p aria-live="polite" className="chart-readout">
        {reading ? (
          <>
            <b>{reading.label}</b>
            {reading.values.map(({ line, text, more }) => (
              <span key={line.name}>
                <LegendSwatch kind={swatchOf[line.drawing]} tone={line.tone} />
                <span>
                  {line.name} <b>{text}</b>
                  {more}
                </span>
              </span>
            ))}
            {reading.facts.map((fact, index) => (
              <span key={index}>{fact}</span>
            ))}
          </>
        ) : (
          'Point at the chart, or focus it and use the arrow keys, to read a value.'
        )}
      </p>
    </>
  )
}
