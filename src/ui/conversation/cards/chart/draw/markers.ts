import type { ChartLayout, PlacedMarker } from '../scale/layout.ts'

export interface MarkerLabel {
  x: number
  anchor: 'start' | 'middle' | 'end'
}

type Span = readonly [from: number, to: number]

const distance = 6

/** The labels of markers side by side, null for one that has no free place. */
export function placeMarkerLabels(
  markers: readonly PlacedMarker[],
  caption: string,
  { width }: Pick<ChartLayout, 'width'>,
): (MarkerLabel | null)[] {
  const taken: Span[] = caption ? [[0, caption.length * 6 + 8]] : []
  const take = (span: Span): boolean => {
    const isFree =
      span[0] >= -2 &&
      span[1] <= width + 2 &&
      taken.every(([from, to]) => span[0] > to + distance || span[1] < from - distance)
    if (isFree) taken.push(span)
    return isFree
  }
  return markers.map(({ annotation, x, xEnd }) => {
    const length = annotation.label.length * 6.4
    if (xEnd > x) {
      const middle = Math.max(length / 2, Math.min(width - length / 2, (x + xEnd) / 2))
      return take([middle - length / 2, middle + length / 2]) ? { x: middle, anchor: 'middle' } : null
    }
    if (take([x - 5 - length, x - 5])) return { x: x - 5, anchor: 'end' }
    return take([x + 5, x + 5 + length]) ? { x: x + 5, anchor: 'start' } : null
  })
}
