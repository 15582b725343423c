const slots = 60
const size = { width: 120, height: 32 }

/** Null values are skipped; the newest stands at the right edge. */
export function trendPoints(values: readonly (number | null)[]): string[] {
  const shown = values.slice(-slots)
  return shown.flatMap((value, index) => {
    if (value === null) return []
    const x = ((slots - shown.length + index) / (slots - 1)) * size.width
    const y = size.height - 1 - (Math.min(100, Math.max(0, value)) / 100) * (size.height - 2)
    return [`${x.toFixed(1)},${y.toFixed(1)}`]
  })
}
