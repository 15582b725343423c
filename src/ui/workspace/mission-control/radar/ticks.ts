export interface HourTick {
  readonly position: number
  readonly label: string
}

const hour = 3_600_000
/** A tick beyond would run into "Now". */
const lastPosition = 0.97

function hourLabel(hours: number): string {
  return `${hours % 12 === 0 ? 12 : hours % 12}${hours < 12 ? 'am' : 'pm'}`
}

/** The full hours of the window, in local time, that `step` divides. */
export function hourTicks(end: number, windowHours: number, step: 3 | 6): HourTick[] {
  const start = end - windowHours * hour
  const tick = new Date(end)
  tick.setHours(tick.getHours() - (tick.getHours() % step), 0, 0, 0)
  const ticks: HourTick[] = []
  while (tick.getTime() > start) {
    const position = (tick.getTime() - start) / (windowHours * hour)
    if (position <= lastPosition) ticks.unshift({ position, label: hourLabel(tick.getHours()) })
    tick.setHours(tick.getHours() - step)
  }
  return ticks
}
