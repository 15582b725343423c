import type { ChartLayout, ChartPanel } from '../scale/layout.ts'
import type { DrawnSeries } from '../types.ts'
import { barPath, rectPath } from './paths.ts'

interface PanelProps {
  panel: ChartPanel
  layout: ChartLayout
}

const gap = 1.5

/** How wide the bars of one key are, together. */
export function groupWidth(panel: ChartPanel, { slot }: ChartLayout): number {
  const count = panel.series.filter(({ drawing, isStacked }) => drawing === 'bar' && !isStacked).length
  return count > 1 ? Math.min(46, slot * 0.76) : Math.min(30, slot * 0.62)
}

export function clampToPlot({ plotTop, plotBottom }: ChartPanel, y: number): number {
  return Math.max(plotTop, Math.min(plotBottom, y))
}

/** Where bars and areas stand: at zero, or at the end of the plot that is nearer to it. */
export function baselineOf(panel: ChartPanel): number {
  return clampToPlot(panel, panel.y(0) ?? panel.plotBottom)
}

export function SideBySideBars({ panel, layout }: PanelProps) {
  const bars = panel.series.filter(({ drawing, isStacked }) => drawing === 'bar' && !isStacked)
  const group = groupWidth(panel, layout)
  const width = Math.max(1.5, (group - (bars.length - 1) * gap) / bars.length)
  return bars.map((line, place) => (
    <BarSeries
      key={line.name}
      line={line}
      panel={panel}
      width={width}
      xOf={(index) => layout.keyX(index) - group / 2 + place * (width + gap)}
    />
  ))
}

function BarSeries({
  line,
  panel,
  width,
  xOf,
}: {
  line: DrawnSeries
  panel: ChartPanel
  width: number
  xOf: (index: number) => number
}) {
  const foot = baselineOf(panel)
  let complete = ''
  let incomplete = ''
  let whiskers = ''
  for (const [index, value] of line.values.entries()) {
    const y = value === null ? null : panel.y(value)
    if (y === null) continue
    const path = barPath(xOf(index), width, foot, clampToPlot(panel, y))
    if (index < line.incompleteFrom) complete += path
    else incomplete += path
    const [low, high] = [line.ranges?.lows[index], line.ranges?.highs[index]].map((end) =>
      end === null || end === undefined ? null : panel.y(end),
    )
    if (low && high) whiskers += `M${xOf(index) + width / 2} ${clampToPlot(panel, high)}V${clampToPlot(panel, low)}`
  }
  return (
    <g data-tone={line.tone}>
      {complete && <path className="chart-fill" d={complete} />}
      {incomplete && <path className="chart-fill" opacity={0.38} d={incomplete} />}
      {whiskers && <path className="chart-whisker" d={whiskers} />}
    </g>
  )
}

/** Sums of several series, each standing on the one before. */
export function StackedBars({ panel, layout }: PanelProps) {
  const stack = panel.series.filter(({ isStacked }) => isStacked)
  const incompleteFrom = Math.min(...stack.map((line) => line.incompleteFrom))
  const width = Math.min(30, layout.slot * 0.62)
  const sums = stack[0]!.values.map(() => 0)
  return stack.map((line, place) => {
    let complete = ''
    let incomplete = ''
    for (const [index, value] of line.values.entries()) {
      if (value === null || value <= 0) continue
      const from = sums[index]!
      sums[index] = from + value
      const bottom = clampToPlot(panel, panel.y(from) ?? panel.plotBottom) - (place > 0 ? 1 : 0)
      const top = clampToPlot(panel, panel.y(from + value) ?? panel.plotBottom)
      if (bottom - top < 0.5) continue
      const x = layout.keyX(index) - width / 2
      const isHighest = stack.slice(place + 1).every(({ values }) => (values[index] ?? 0) <= 0)
      const path = isHighest ? barPath(x, width, bottom, top) : rectPath(x, width, top, bottom)
      if (index < incompleteFrom) complete += path
      else incomplete += path
    }
    return (
      <g key={line.name} data-tone={line.tone}>
        {complete && <path className="chart-fill" d={complete} />}
        {incomplete && <path className="chart-fill" opacity={0.38} d={incomplete} />}
      </g>
    )
  })
}
