/** A promise about speed, and what came of it in this run. */
export interface Figure {
  readonly name: string
  readonly measured: number
  readonly limit: number
  readonly unit: string
}

/** Measures what belongs together and reports each figure as it comes. */
export type Group = (report: (figure: Figure) => void) => Promise<void>

export function quantile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b)
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))]!
}

export const median = (values: readonly number[]): number => quantile(values, 0.5)

/** Median time of one call in milliseconds. */
export function timeCalls(count: number, action: (index: number) => void): number {
  return median(
    Array.from({ length: count }, (_, index) => {
      const start = performance.now()
      action(index)
      return performance.now() - start
    }),
  )
}

function write(value: number, unit: string): string {
  const digits = value === 0 || Math.abs(value) >= 100 ? 0 : Math.abs(value) >= 10 ? 1 : Math.abs(value) >= 1 ? 2 : 3
  return [value.toFixed(digits), unit].filter(Boolean).join(' ')
}

const heading = ['figure', 'measured', 'limit', ''] as const

export function printTable(figures: readonly Figure[]): void {
  const rows = [
    heading,
    ...figures.map(({ name, measured, limit, unit }) => [
      name,
      write(measured, unit),
      write(limit, unit),
      measured <= limit ? 'met' : 'missed',
    ]),
  ]
  const widths = heading.map((_, column) => Math.max(...rows.map((row) => row[column]!.length)))
  for (const [name, measured, limit, verdict] of rows)
    console.log(
      [name!.padEnd(widths[0]!), measured!.padStart(widths[1]!), limit!.padStart(widths[2]!), verdict].join('  '),
    )
}
