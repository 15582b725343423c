export type Point = readonly [x: number, y: number]
export type Points = readonly (Point | null)[]

const round = (value: number) => Math.round(value * 10) / 10
const write = ([x, y]: Point) => `${round(x)} ${round(y)}`

/** The stretches without a gap, as places in the list. */
export function runsOf(points: readonly unknown[], from = 0, to = points.length): number[][] {
  const runs: number[][] = []
  let run: number[] | null = null
  for (let index = Math.max(0, from); index < to; index++) {
    if (points[index] === null) run = null
    else if (run) run.push(index)
    else runs.push((run = [index]))
  }
  return runs
}

export function linePath(points: Points, from?: number, to?: number): string {
  return runsOf(points, from, to)
    .filter((run) => run.length > 1)
    .map((run) => `M${run.map((index) => write(points[index]!)).join('L')}`)
    .join('')
}

/** The surface between two lines, where both are known. */
export function bandPath(upper: Points, lower: Points, from?: number, to?: number): string {
  const known = upper.map((point, index) => point && (lower[index] ?? null))
  return runsOf(known, from, to)
    .filter((run) => run.length > 1)
    .map((run) => {
      const there = run.map((index) => write(upper[index]!))
      const back = run.toReversed().map((index) => write(lower[index]!))
      return `M${[...there, ...back].join('L')}Z`
    })
    .join('')
}

/** Each value holds until half the way to its neighbours. */
export function stepPath(points: Points, halfGap: number, left: number, right: number): string {
  const clamp = (x: number) => round(Math.max(left, Math.min(right, x)))
  return runsOf(points)
    .map((run) =>
      run
        .map((index, place) => {
          const [x, y] = points[index]!
          return `${place === 0 ? `M${clamp(x - halfGap)} ${round(y)}` : `V${round(y)}`}H${clamp(x + halfGap)}`
        })
        .join(''),
    )
    .join('')
}

/** Lines without any length: with round ends, a stroke draws each as a dot. */
export function dotsPath(points: Points): string {
  return points.map((point) => (point ? `M${write(point)}h0` : '')).join('')
}

/** A bar from its foot to the value. The end of the value is round. */
export function barPath(x: number, width: number, foot: number, end: number): string {
  const height = Math.abs(end - foot)
  const radius = round(Math.min(3, width / 2, height))
  const sign = end <= foot ? -1 : 1
  const rest = round(width - 2 * radius)
  const sweep = sign < 0 ? 1 : 0
  return `M${round(x)} ${round(foot)}V${round(end - sign * radius)}a${radius} ${radius} 0 0 ${sweep} ${radius} ${sign * radius}h${rest}a${radius} ${radius} 0 0 ${sweep} ${radius} ${-sign * radius}V${round(foot)}Z`
}

export function rectPath(x: number, width: number, top: number, bottom: number): string {
  return `M${round(x)} ${round(top)}h${round(width)}V${round(bottom)}h${-round(width)}Z`
}
