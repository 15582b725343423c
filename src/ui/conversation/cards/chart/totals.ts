import type { DrawnSeries, Values } from './types.ts'

/** The sums of stacked series at each key, null where none has a value. */
export function totalsOf(stack: readonly DrawnSeries[]): Values {
  return (stack[0]?.values ?? []).map((_, index) => {
    const known = stack.map(({ values }) => values[index] ?? null).filter((value) => value !== null)
    return known.length > 0 ? known.reduce((sum, value) => sum + value, 0) : null
  })
}
