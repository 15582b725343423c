export interface Size {
  readonly width: number
  readonly height: number
}

export interface Box extends Size {
  readonly left: number
  readonly top: number
}

export interface Point {
  readonly x: number
  readonly y: number
}

const clamp = (value: number, limit: number) => Math.min(Math.max(0, limit - 1), Math.max(0, value))

/** Where a point of the window lies in a page that is drawn into `box`. */
export function mapToViewport(point: Point, box: Box, viewport: Size): Point {
  return {
    x: clamp(((point.x - box.left) * viewport.width) / box.width, viewport.width),
    y: clamp(((point.y - box.top) * viewport.height) / box.height, viewport.height),
  }
}

const repeatMs = 500
const repeatDistance = 5

/** Tells single clicks from double and triple ones. */
export function createClickCounter(): (point: Point, time: number) => number {
  let last = { x: 0, y: 0, time: -Infinity, count: 0 }
  return ({ x, y }, time) => {
    const isRepeated = time - last.time <= repeatMs && Math.hypot(x - last.x, y - last.y) < repeatDistance
    last = { x, y, time, count: isRepeated ? (last.count % 3) + 1 : 1 }
    return last.count
  }
}

const lineHeight = 16

/** How many pixels one unit of a wheel event stands for, by its `deltaMode`. */
export function wheelUnit(deltaMode: number, pageHeight: number): number {
  return deltaMode === 1 ? lineHeight : deltaMode === 2 ? pageHeight : 1
}

export type PointerButton = 'none' | 'left' | 'middle' | 'right'

/** The button of a press or a release, by its number. */
export function pressedButton(button: number): PointerButton {
  return (['left', 'middle', 'right'] as const)[button] ?? 'none'
}

/** The button that is held while the pointer moves, by the bits of all held ones. */
export function heldButton(buttons: number): PointerButton {
  return buttons & 1 ? 'left' : buttons & 2 ? 'right' : 'none'
}
