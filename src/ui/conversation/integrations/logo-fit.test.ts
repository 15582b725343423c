import { expect, test } from 'vitest'
import { analyzeLogoFit, logoFitTransform } from './logo-fit.ts'

type Box = readonly [x: number, y: number, width: number, height: number, shade?: number]

/** Paints boxes on 48 by 48 clear pixels. */
function paint(...boxes: Box[]): Uint8ClampedArray {
  const pixels = new Uint8ClampedArray(48 * 48 * 4)
  for (const [left, top, width, height, shade = 20] of boxes)
    for (let y = top; y < top + height; y++)
      for (let x = left; x < left + width; x++) pixels.set([shade, shade, shade, 255], (y * 48 + x) * 4)
  return pixels
}

test.each<[string, Box[], boolean, string]>([
  ['nothing but white', [[0, 0, 48, 48, 255]], false, 'translate(0.0%, 0.0%) scale(1.000)'],
  [
    'a small mark in a corner',
    [
      [8, 0, 4, 20],
      [0, 8, 20, 4],
    ],
    false,
    'translate(40.8%, 40.8%) scale(1.400)',
  ],
  ['a whole tile', [[0, 0, 48, 48]], true, 'translate(0.0%, 0.0%) scale(1.000)'],
  ['a wide word', [[0, 20, 48, 8]], false, 'translate(0.0%, 0.0%) scale(1.000)'],
])('fits %s', (_, boxes, fill, transform) => {
  const fit = analyzeLogoFit(paint(...boxes))
  expect([fit.fill, logoFitTransform(fit)]).toEqual([fill, transform])
})
