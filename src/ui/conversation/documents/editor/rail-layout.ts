export interface RailCard {
  readonly id: string
  /** Where the text is that it belongs to, or null without one: then it stands behind the others. */
  readonly wanted: number | null
  readonly height: number
}

export interface RailLayout {
  readonly tops: ReadonlyMap<string, number>
  readonly height: number
}

const gap = 8

/** Puts the cards beside their texts. The active one gets its place, and the others make room. */
export function layOutRail(cards: readonly RailCard[], activeId: string | null): RailLayout {
  const wish = ({ wanted }: RailCard) => wanted ?? Number.POSITIVE_INFINITY
  const sorted = cards.toSorted((a, b) => (wish(a) === wish(b) ? 0 : wish(a) - wish(b)))
  const active = Math.max(
    0,
    sorted.findIndex(({ id, wanted }) => id === activeId && wanted !== null),
  )
  const tops = sorted.map(({ wanted }) => wanted ?? 0)
  for (let index = active + 1; index < sorted.length; index++)
    tops[index] = Math.max(tops[index]!, tops[index - 1]! + sorted[index - 1]!.height + gap)
  for (let index = active - 1; index >= 0; index--)
    tops[index] = Math.min(tops[index]!, tops[index + 1]! - sorted[index]!.height - gap)
  const shift = Math.max(0, -(tops[0] ?? 0))
  const last = sorted.at(-1)
  return {
    tops: new Map(sorted.map(({ id }, index) => [id, tops[index]! + shift])),
    height: last ? tops.at(-1)! + shift + last.height : 0,
  }
}
