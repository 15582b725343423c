import { sameNumberFormat } from '#shared/checks.ts'
import type { ChartSpec } from '#shared/records/cards/chart.ts'
import { distinctUnits, valueUnit } from '../model/series-data.ts'
import { formatChartValue } from '../scale/chart-value.ts'
import { chooseScale } from '../scale/layout.ts'
import type { ValueScale } from '../scale/value-scale.ts'
import { writeValue } from '../readout.ts'
import type { DrawnSeries, KeyedModel } from '../types.ts'
import { LegendSwatch } from './swatch.tsx'

/** In percent of the track. */
function place(scale: ValueScale, value: number): number {
  const part = scale.position(value) ?? 0
  return Math.round(Math.max(0, Math.min(1, part)) * 1000) / 10
}

function scaleOf(spec: ChartSpec, series: readonly DrawnSeries[], unit: DrawnSeries['unit']): ValueScale {
  const isOfY = sameNumberFormat(unit, valueUnit(spec))
  const own = series.filter((line) => sameNumberFormat(line.unit, unit))
  const values = own.flatMap(({ values: all, ranges }) => [...all, ...(ranges?.lows ?? []), ...(ranges?.highs ?? [])])
  const thresholds = isOfY ? (spec.thresholds ?? []).map(({ value }) => value) : []
  return chooseScale([...values.filter((value) => value !== null), ...thresholds], unit, isOfY ? spec.y : undefined)
}

/** A row for each category, with its name above the bar. */
export function HorizontalBarsChart({ spec, model }: { spec: ChartSpec; model: KeyedModel }) {
  const { keys, series } = model
  const units = distinctUnits(series.map(({ unit }) => unit))
  const scales = units.map((unit) => scaleOf(spec, series, unit))
  const isOfY = (line: DrawnSeries) => sameNumberFormat(line.unit, valueUnit(spec))
  const thresholds = series.some(isOfY) ? (spec.thresholds ?? []) : []
  const hasRanges = series.some(({ ranges }) => ranges !== null)
  const title = series.length === 1 ? series[0]!.name : units.length === 1 ? (spec.y?.label ?? '') : ''
  return (
    <>
      {(series.length > 1 || thresholds.length > 0) && (
        <ul className="card-legend">
          {series.map(({ name, tone }) => (
            <li key={name}>
              <LegendSwatch kind="box" tone={tone} />
              {name}
            </li>
          ))}
          {thresholds.map(({ label, value, tone }, index) => (
            <li key={index}>
              <i data-tone={tone} className="chart-goal" />
              {label} {formatChartValue(value, valueUnit(spec))}
            </li>
          ))}
        </ul>
      )}
      <div className="chart-columns">
        <span>{spec.x?.label}</span>
        <span>{title && `${title}${hasRanges ? ' and range' : ''}`}</span>
      </div>
      <ul className="chart-rows">
        {keys.map((key, index) => (
          <li key={key}>
            <p className="chart-columns">
              <span>{key}</span>
              <span>
                {series.map((line, order) => (
                  <RowValue key={line.name} line={line} index={index} isFirst={order === 0} />
                ))}
              </span>
            </p>
            {series.map((line) => {
              const value = line.values[index] ?? null
              if (value === null) return null
              const scale = scales[units.findIndex((unit) => sameNumberFormat(unit, line.unit))]!
              return (
                <Track
                  key={line.name}
                  line={line}
                  index={index}
                  value={value}
                  scale={scale}
                  thresholds={isOfY(line) ? thresholds : []}
                />
              )
            })}
          </li>
        ))}
      </ul>
    </>
  )
}

function RowValue({ line, index, isFirst }: { line: DrawnSeries; index: number; isFirst: boolean }) {
  const [low, high] = [line.ranges?.lows[index] ?? null, line.ranges?.highs[index] ?? null]
  return (
    <>
      {!isFirst && ' · '}
      <b>{writeValue(line.values[index], line)}</b>
      {low !== null && high !== null && (
        <span className="card-quiet">
          {' '}
          {writeValue(low, line)} to {writeValue(high, line)}
        </span>
      )}
    </>
  )
}

function Track({
  line,
  index,
  value,
  scale,
  thresholds,
}: {
  line: DrawnSeries
  index: number
  value: number
  scale: ValueScale
  thresholds: NonNullable<ChartSpec['thresholds']>
}) {
  const zero = place(scale, 0)
  const end = place(scale, value)
  const [low, high] = [line.ranges?.lows[index] ?? null, line.ranges?.highs[index] ?? null]
  const hasRange = low !== null && high !== null
  return (
    <div aria-hidden="true" data-tone={line.tone} data-range={hasRange || undefined} className="chart-track">
      <i style={{ insetInlineStart: `${Math.min(zero, end)}%`, width: `${Math.abs(end - zero)}%` }} />
      {hasRange && (
        <u style={{ insetInlineStart: `${place(scale, low)}%`, width: `${place(scale, high) - place(scale, low)}%` }} />
      )}
      {thresholds.map(({ value: limit, tone }, place_) => (
        <s key={place_} data-tone={tone} style={{ insetInlineStart: `${place(scale, limit)}%` }} />
      ))}
    </div>
  )
}
