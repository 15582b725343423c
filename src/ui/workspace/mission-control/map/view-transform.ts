import type { Box } from './card-layout.ts'

/** On the screen, a point of the map stands at its place times `k`, moved by `x` and `y`. */
export interface View {
  readonly x: number
  readonly y: number
  readonly k: number
}

export interface Size {
  readonly width: number
  readonly height: number
}

export interface Point {
  readonly x: number
  readonly y: number
}

export type ZoomLevel = 'far' | 'mid' | 'near'

const topRoom = 72
const bottomRoom = 48
const sideRoom = 96
const largestZoom = 6

export const zoomLevelOf = ({ k }: View): ZoomLevel => (k < 0.45 ? 'far' : k < 0.75 ? 'mid' : 'near')

const clamp = (least: number, value: number, most: number) => Math.min(most, Math.max(least, value))

/** Of the names on the cards, in the map's own pixels. It grows in steps, since each change draws every card anew. */
export const farNameSize = ({ k }: View) => clamp(32, Math.ceil(11 / k / 8) * 8, 80)

/** The whole map, between the overlays. */
export function fitView(screen: Size, map: Size): View {
  const room = screen.height - topRoom - bottomRoom
  const k = Math.max(0.01, Math.min(1.4, (screen.width - sideRoom) / map.width, room / map.height))
  return { k, x: (screen.width - map.width * k) / 2, y: topRoom + Math.max(0, (room - map.height * k) / 2) }
}

/** From further away the names of agents cannot be read. */
const readableZoom = 0.25

/** The whole map, or of a large one only what is urgent. */
export function firstView(screen: Size, map: Size, urgent: Size | null): View {
  const whole = fitView(screen, map)
  return urgent && whole.k < readableZoom ? fitView(screen, urgent) : whole
}

/** Keeps the point of the screen where it is. */
export function zoomAt(view: View, factor: number, point: Point, fit: View): View {
  const k = clamp(Math.min(0.05, 0.8 * fit.k), view.k * factor, largestZoom)
  const ratio = k / view.k
  return { k, x: point.x - (point.x - view.x) * ratio, y: point.y - (point.y - view.y) * ratio }
}

export function centredOn(box: Box, k: number, screen: Size): View {
  return {
    k,
    x: screen.width / 2 - (box.x + box.w / 2) * k,
    y: screen.height / 2 - (box.y + box.h / 2) * k,
  }
}

/** Near enough to read the card. */
export function cardView(box: Box, screen: Size): View {
  const k = clamp(0.8, Math.min((screen.width - 80) / box.w, (screen.height - 80) / box.h), 1.6)
  const view = centredOn(box, k, screen)
  // Of a card that is too long, its head says whose it is.
  return { ...view, y: Math.max(view.y, topRoom - box.y * k) }
}

/** A zoom feels even when each moment enlarges by the same factor. */
export function viewBetween(from: View, to: View, progress: number): View {
  const eased = 1 - (1 - progress) ** 3
  return {
    x: from.x + (to.x - from.x) * eased,
    y: from.y + (to.y - from.y) * eased,
    k: from.k * (to.k / from.k) ** eased,
  }
}

export function onScreen(box: Box, { x, y, k }: View): Box {
  return { x: box.x * k + x, y: box.y * k + y, w: box.w * k, h: box.h * k }
}

const hoverWidth = 300

/** Beside the node where there is room, else below. */
export function hoverPlace(box: Box, screen: Size): Point {
  if (box.x + box.w + 10 + hoverWidth <= screen.width) return { x: box.x + box.w + 10, y: box.y }
  if (box.x - 10 > hoverWidth) return { x: box.x - 10 - hoverWidth, y: box.y }
  return { x: clamp(8, box.x, Math.max(8, screen.width - hoverWidth)), y: box.y + box.h + 8 }
}
