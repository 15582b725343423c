interface SparklineShape {
  /** A path for each run of values without a gap. */
  lines: string[]
  /** Values that stand alone. */
  dots: [x: number, y: number][]
}

const round = (value: number) => Math.round(value * 10) / 10

/** The shape in a view of 48 by 16, or null when there is nothing to compare. */
export function sparklineShape(values: readonly (number | null)[]): SparklineShape | null {
  const known = values.filter((value) => value !== null)
  if (values.length < 2 || known.length === 0) return null
  const lowest = Math.min(...known)
  const range = Math.max(...known) - lowest || 1
  const runs: [number, number][][] = [[]]
  for (const [index, value] of values.entries()) {
    if (value === null) runs.push([])
    else runs.at(-1)!.push([round((index / (values.length - 1)) * 46 + 1), round(15 - ((value - lowest) / range) * 14)])
  }
  return {
    lines: runs.filter((run) => run.length > 1).map((run) => `M${run.map((point) => point.join(' ')).join('L')}`),
    dots: runs.filter((run) => run.length === 1).map(([point]) => point!),
  }
}

export function RecordSparkline({ values, label }: { values: readonly (number | null)[]; label: string }) {
  const shape = sparklineShape(values)
  if (!shape) return null
  return (
    <svg role="img" aria-label={label} width={48} height={16} viewBox="0 0 48 16" className="record-sparkline">
      {shape.lines.length > 0 && <path d={shape.lines.join('')} />}
      {shape.dots.map(([x, y]) => (
        <circle key={x} cx={x} cy={y} r={1} />
      ))}
    </svg>
  )
}
