export interface Point {
  readonly x: number
  readonly y: number
}

const steps = 12
const sideways = 0.18

const distance = (from: Point, to: Point) => Math.hypot(to.x - from.x, to.y - from.y)

/** A hand moves in a slight curve, and not faster over a short way. Null when there is hardly any way to go. */
export function glide(
  from: Point,
  to: Point,
): { readonly points: readonly Point[]; readonly durationMs: number } | null {
  const length = distance(from, to)
  if (length < 2) return null
  const bend = {
    x: (from.x + to.x) / 2 - sideways * (to.y - from.y),
    y: (from.y + to.y) / 2 + sideways * (to.x - from.x),
  }
  const at = (t: number): Point => ({
    x: (1 - t) ** 2 * from.x + 2 * (1 - t) * t * bend.x + t ** 2 * to.x,
    y: (1 - t) ** 2 * from.y + 2 * (1 - t) * t * bend.y + t ** 2 * to.y,
  })
  return {
    points: Array.from({ length: steps + 1 }, (_, index) => at(index / steps)),
    durationMs: Math.min(720, Math.max(360, 0.8 * length)),
  }
}

/** Where a hand would point at an element. */
export function pointOf(element: Element): Point {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { x: left + Math.min(28, width / 2), y: top + Math.min(18, height / 2) }
}
