import type { ChartLayout, ChartPanel } from '../scale/layout.ts'
import { totalsOf } from '../totals.ts'
import type { Density, DrawnSeries, Values } from '../types.ts'
import { baselineOf, groupWidth } from './bars.tsx'
import { bandPath, dotsPath, linePath, type Points, runsOf, stepPath } from './paths.ts'

interface PanelProps {
  panel: ChartPanel
  layout: ChartLayout
}

export function pointsOf(values: Values, { panel, layout }: PanelProps): Points {
  return values.map((value, index) => {
    const y = value === null ? null : panel.y(value)
    return y === null ? null : [layout.keyX(index), y]
  })
}

const mostMarkedPoints = 16

function strokeWidth({ isMuted, drawing, role }: DrawnSeries): number {
  if (isMuted) return 1.25
  return drawing === 'step' || role === 'comparison' ? 1.5 : 2
}

export function LineSeries({
  line,
  density,
  panel,
  layout,
}: PanelProps & { line: DrawnSeries; density: Density | null }) {
  const { values, ranges, incompleteFrom, drawing, tone, isMuted } = line
  const place = { panel, layout }
  const points = pointsOf(values, place)
  const isStep = drawing === 'step'
  const halfGap = (layout.plotRight - layout.plotLeft) / Math.max(1, values.length - (layout.hasSlots ? 0 : 1)) / 2
  const path = isStep
    ? stepPath(points, halfGap, layout.plotLeft, layout.plotRight)
    : linePath(points, 0, incompleteFrom)
  const rest = isStep ? '' : linePath(points, incompleteFrom - 1)
  const foot = baselineOf(panel)
  return (
    <g data-tone={tone}>
      {density && (
        <path
          className="chart-fill"
          opacity={0.12}
          d={bandPath(pointsOf(density.highest, place), pointsOf(density.lowest, place))}
        />
      )}
      {ranges && (
        <path
          className="chart-fill"
          opacity={density ? 0.22 : 0.16}
          d={bandPath(pointsOf(ranges.highs, place), pointsOf(ranges.lows, place))}
        />
      )}
      {drawing === 'area' && (
        <path
          className="chart-fill"
          opacity={0.14}
          d={bandPath(
            points,
            points.map((point) => point && [point[0], foot]),
            0,
            incompleteFrom,
          )}
        />
      )}
      {path && <path className="chart-line" data-drawing={drawing} strokeWidth={strokeWidth(line)} d={path} />}
      {rest && <path className="chart-line" strokeWidth={1.5} strokeDasharray="3 4" d={rest} />}
      {!isStep && !isMuted && <LinePoints line={line} points={points} />}
    </g>
  )
}

/** Lines with few values show each; lines with many only those that a line can't. */
function LinePoints({ line: { incompleteFrom }, points }: { line: DrawnSeries; points: Points }) {
  const count = points.filter((point) => point !== null).length
  const complete = points.slice(0, incompleteFrom)
  const alone = new Set(
    runsOf(points)
      .filter((run) => run.length === 1)
      .map(([index]) => index),
  )
  const shown = count <= mostMarkedPoints ? complete : complete.map((point, index) => (alone.has(index) ? point : null))
  return (
    <>
      <path className="chart-dots" strokeWidth={count <= mostMarkedPoints ? 4.5 : 5} d={dotsPath(shown)} />
      <HollowDots points={points.slice(incompleteFrom)} size={6} />
    </>
  )
}

/** Values that are still growing. */
export function HollowDots({ points, size }: { points: Points; size: number }) {
  const path = dotsPath(points)
  if (!path) return null
  return (
    <>
      <path className="chart-dots" strokeWidth={size + 1.5} d={path} />
      <path className="chart-dots chart-hole" strokeWidth={size - 1.5} d={path} />
    </>
  )
}

/** What is compared with, as a stroke across each bar. */
export function ComparisonTicks({ line, panel, layout }: PanelProps & { line: DrawnSeries }) {
  const half = Math.min(layout.slot / 2 - 0.5, groupWidth(panel, layout) / 2 + 2)
  const path = pointsOf(line.values, { panel, layout })
    .map((point) => (point ? `M${(point[0] - half).toFixed(1)} ${point[1].toFixed(1)}h${(half * 2).toFixed(1)}` : ''))
    .join('')
  return (
    <>
      <path className="chart-tick chart-halo" d={path} />
      <path className="chart-tick" d={path} />
    </>
  )
}

/** Where the layer of a series begins or ends. A missing value has no height. */
function sumOfFirst(stack: readonly DrawnSeries[], count: number, totals: Values): Values {
  return totals.map((total, index) =>
    total === null ? null : stack.slice(0, count).reduce((sum, { values }) => sum + (values[index] ?? 0), 0),
  )
}

export function StackedAreas({ panel, layout }: PanelProps) {
  const stack = panel.series.filter(({ isStacked }) => isStacked)
  const totals = totalsOf(stack)
  const incompleteFrom = Math.min(...stack.map((line) => line.incompleteFrom))
  const layers = stack.map((line, place) => {
    const [top, bottom] = [place + 1, place].map((count) =>
      pointsOf(sumOfFirst(stack, count, totals), { panel, layout }),
    )
    return (
      <path
        key={line.name}
        data-tone={line.tone}
        className="chart-fill chart-layer"
        d={bandPath(top!, bottom!, 0, incompleteFrom)}
      />
    )
  })
  return (
    <>
      {layers}
      <g data-tone="muted">
        <HollowDots points={pointsOf(totals, { panel, layout }).slice(incompleteFrom)} size={6} />
      </g>
    </>
  )
}

/** Leads from what is known to what is expected. */
export function ForecastConnector({ line, panel, layout }: PanelProps & { line: DrawnSeries }) {
  const place = { panel, layout }
  const stack = panel.series.filter(({ isStacked }) => isStacked)
  const primaries = panel.series.filter(({ role }) => role === 'primary')
  const [only] = primaries
  if (stack.length === 0 && primaries.length !== 1) return null
  const known = stack.length > 0 ? totalsOf(stack) : only!.values
  const incompleteFrom = stack.length > 0 ? Math.min(...stack.map((one) => one.incompleteFrom)) : only!.incompleteFrom
  const from = pointsOf(known, place)
    .slice(0, incompleteFrom)
    .findLast((point) => point !== null)
  const to = pointsOf(line.values, place).find((point) => point !== null)
  if (!from || !to || from[0] >= to[0]) return null
  return (
    <path data-tone={line.tone} className="chart-line" data-drawing="dots" strokeWidth={2} d={linePath([from, to])} />
  )
}
