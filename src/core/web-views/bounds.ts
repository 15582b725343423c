import type { Rectangle } from '#platform/contract.ts'
import { isFiniteNumber, isObject } from '#shared/checks.ts'

const clamp = (value: number, limit: number) => Math.min(Math.max(0, Math.round(value)), Math.max(0, limit))

/** Keeps what the page asked for within the window. */
export function clampBrowserBounds(
  bounds: unknown,
  content: { readonly width: number; readonly height: number },
): Rectangle {
  const { x, y, width, height } = isObject(bounds) ? bounds : {}
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(width) || !isFiniteNumber(height)) {
    throw new Error('Invalid browser bounds')
  }
  const left = clamp(x, content.width)
  const top = clamp(y, content.height)
  return { x: left, y: top, width: clamp(width, content.width - left), height: clamp(height, content.height - top) }
}
