import { describe, expect, test } from 'vitest'
import { validateAppearance, defaultAppearance } from './appearance.ts'
import { checkClipboardText, linkContextMenu } from './shell-rules.ts'
import { chooseFirstSize, fitSavedWindowState } from './window-state.ts'

test.each([
  [1920, 1160, { width: 1440, height: 940 }],
  [1366, 728, { width: 1366, height: 688 }],
])('the first window fits on a display with %i x %i of room', (width, height, size) => {
  expect(chooseFirstSize([{ x: 0, y: 0, width, height }])).toEqual(size)
})

describe('the saved place', () => {
  const areas = [
    { x: 0, y: 30, width: 1920, height: 1000 },
    { x: 1920, y: 0, width: 1200, height: 1600 },
  ]
  const saved = { x: 100, y: 100, width: 1000, height: 800 }

  test.each([
    ['as it was', {}, { ...saved, maximized: false }],
    ['too large for every display', { width: 5000, height: 5000 }, { x: 100, y: 100, width: 1920, height: 1600 }],
    ['below the minimum', { width: 500, height: 1 }, { width: 760, height: 620 }],
    ['with a text for maximised', { maximized: 'true' }, { maximized: false }],
    ['maximised', { maximized: true }, { maximized: true }],
  ])('%s', (_, changes, expected) => {
    expect(fitSavedWindowState({ ...saved, ...changes }, areas)).toMatchObject(expected)
  })

  test.each([
    ['title bar below the edge', { y: 1001, x: 0 }, false],
    ['title bar just above the edge', { y: 990, x: 0 }, true],
    ['title bar above the top', { y: 29, x: 0 }, false],
    ['95 pixels left over', { x: -905 }, false],
    ['96 pixels left over', { x: -904 }, true],
  ])('keeps the position only where the title bar can be reached: %s', (_, changes, isKept) => {
    expect('x' in fitSavedWindowState({ ...saved, ...changes }, areas)!).toBe(isKept)
  })

  test.each([null, 'text', { ...saved, x: 1.5 }, { ...saved, width: 0 }, { ...saved, y: undefined }])(
    'ignores %o',
    (value) => expect(fitSavedWindowState(value, areas)).toBeNull(),
  )
})

test('checks what the page sends', () => {
  expect(validateAppearance({ ...defaultAppearance, background: '#ABCdef', more: 1 })).toEqual({
    ...defaultAppearance,
    background: '#ABCdef',
  })
  for (const change of [{ mode: 'sepia' }, { foreground: 'red' }, { titleBar: '#fffffff' }, { translucent: 1 }]) {
    expect(() => validateAppearance({ ...defaultAppearance, ...change })).toThrow('Invalid appearance')
  }
  expect(checkClipboardText('a'.repeat(8192))).toHaveLength(8192)
  for (const text of ['', 'a'.repeat(8193), 1]) {
    expect(() => checkClipboardText(text)).toThrow('Invalid clipboard text')
  }
})

test('offers a menu for web links only', () => {
  const done: string[] = []
  const actions = {
    open: (link: string) => done.push(`open ${link}`),
    copy: (link: string) => done.push(`copy ${link}`),
  }
  for (const item of linkContextMenu('https://a.example', actions)) item.run()
  expect(done).toEqual(['open https://a.example/', 'copy https://a.example/'])
  expect(linkContextMenu('mailto:a@a.example', actions)).toEqual([])
})
