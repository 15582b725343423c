import { expect, test } from 'vitest'
import { clampWidth, livePaneLimits, normalizePaneWidths, paneWidthVariables, widthAfterMove } from './pane-limits.ts'

test.each([
  ['inspector', 1200, 300, { min: 352, max: 476 }],
  ['inspector', 1000, 300, { min: 352, max: 352 }],
  ['inspector', 2400, 300, { min: 352, max: 768 }],
  ['navigation', 1440, 768, { min: 224, max: 248 }],
  ['browser', 3000, 288, { min: 384, max: 1200 }],
] as const)('the %s in a layout of %i px beside %i px', (pane, layoutWidth, oppositeWidth, limits) => {
  expect(livePaneLimits(pane, layoutWidth, oppositeWidth)).toEqual(limits)
})

test('only usable widths are taken from what was stored, and within their limits', () => {
  const saved = { id: 'desktop', navigation: 1000, inspector: '400', browser: Number.NaN }
  expect(normalizePaneWidths(saved)).toEqual({ navigation: 416 })
  expect(normalizePaneWidths({ inspector: 400.6, browser: null })).toEqual({ inspector: 401 })
  expect(normalizePaneWidths(undefined)).toEqual({})
  expect(paneWidthVariables({ navigation: 416 })).toEqual({ '--desktop-navigation-custom': '416px' })
})

test('a divider that moves right widens the navigation and narrows the panes behind it', () => {
  expect(widthAfterMove('navigation', 300, 64)).toBe(364)
  expect(widthAfterMove('inspector', 400, 64)).toBe(336)
  expect(clampWidth(336, { min: 352, max: 476 })).toBe(352)
})
