import { describe, expect, test } from 'vitest'
import { validateAppearance, defaultAppearance } from './appearance.ts'
import { createWindowDrag, usesManualWindowDrag } from './drag.ts'
import { chooseWindowMaterial, createWindowMaterial, type GlassLayer } from './material.ts'
import { appShortcutFor, checkClipboardText, linkContextMenu } from './shell-rules.ts'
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

test.each([
  ['linux', '6.1', 'none', false],
  ['darwin', '15.6', 'vibrancy', false],
  ['darwin', '26.1', 'liquid-glass', false],
  ['darwin', '27.0', 'liquid-glass', true],
] as const)('%s %s has the material %s', (platform, version, kind, isManual) => {
  expect(chooseWindowMaterial(platform, version)).toBe(kind)
  expect(usesManualWindowDrag(platform, version)).toBe(isManual)
})

test('glass is added once, and its failure is final', () => {
  const calls: string[] = []
  let view = 4
  const glass: GlassLayer = {
    add: () => (calls.push('add'), view),
    setVariant: (id, variant) => calls.push(`variant ${id} ${variant}`),
    setSubdued: (id, level) => calls.push(`subdued ${id} ${level}`),
  }
  const preferences = { reducedTransparency: false, highContrast: false }
  const published: string[] = []
  const create = () =>
    createWindowMaterial({
      kind: 'liquid-glass',
      glass,
      preferences: () => preferences,
      publish: (material) => published.push(material),
    })
  const material = create()
  material.update()
  preferences.reducedTransparency = true
  material.update()
  preferences.reducedTransparency = false
  material.update()
  material.blurred()
  expect(published).toEqual(['glass', 'opaque', 'glass'])
  expect(calls).toEqual(['add', 'variant 4 16', 'subdued 4 0', 'subdued 4 0'])

  view = -1
  const failed = create()
  failed.update()
  failed.update()
  expect(published.slice(3)).toEqual(['opaque', 'opaque'])
  expect(calls.filter((call) => call === 'add')).toHaveLength(2)
})

describe('dragging by hand', () => {
  function setUp(isMaximized = false, action: string | null = null) {
    const moves: unknown[] = []
    const step = (name: string) => async () => void moves.push(name)
    const window = {
      bounds: () =>
        isMaximized ? { x: 0, y: 20, width: 2000, height: 1000 } : { x: 50, y: 60, width: 800, height: 700 },
      normalBounds: () => ({ x: 50, y: 60, width: 800, height: 700 }),
      isDestroyed: () => false,
      isFullScreen: () => false,
      isMaximized: () => isMaximized,
      maximize: step('maximize'),
      minimize: step('minimize'),
      restore: step('restore'),
      setPosition: async (x: number, y: number) => void moves.push([x, y]),
    }
    const drag = createWindowDrag(
      window,
      () => ({ x: 110, y: 100 }),
      () => action,
    )
    const settled = () => new Promise((resolve) => setTimeout(resolve, 5))
    return { drag, moves, settled }
  }

  test('follows from the fourth pixel on, until it ends', async () => {
    const { drag, moves, settled } = setUp()
    drag.handle('move', { x: 1, y: 1 })
    drag.handle('start', { x: 100, y: 100 })
    drag.handle('move', { x: 103, y: 100 })
    drag.handle('move', { x: 104, y: 100 })
    drag.handle('move', { x: 'left', y: 1 })
    drag.handle('move')
    drag.handle('end')
    drag.handle('move', { x: 300, y: 300 })
    await settled()
    expect(moves).toEqual([
      [54, 60],
      [60, 60],
    ])
  })

  test('restores a maximised window under the cursor', async () => {
    const { drag, moves, settled } = setUp(true)
    drag.handle('start', { x: 1000, y: 30 })
    drag.handle('move', { x: 1010, y: 35 })
    await settled()
    expect(moves).toEqual(['restore', [610, 25]])
  })

  test.each([
    ['None', false, []],
    ['Minimize', false, ['minimize']],
    [null, false, ['maximize']],
    [null, true, ['restore']],
  ])('double click with the action %s', async (action, isMaximized, expected) => {
    const { drag, moves, settled } = setUp(isMaximized, action)
    drag.handle('double-click')
    await settled()
    expect(moves).toEqual(expected)
  })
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

test.each([
  ['linux', { key: 'K', ctrlKey: true }, false, 'command-menu'],
  ['linux', { key: 'k', metaKey: true }, false, null],
  ['darwin', { key: 'k', metaKey: true }, true, 'command-menu'],
  ['linux', { key: 'b', ctrlKey: true }, false, 'toggle-sidebar'],
  ['linux', { key: 'b', ctrlKey: true }, true, null],
  ['linux', { key: 'k', ctrlKey: true, shiftKey: true }, false, null],
] as const)('%s: %o in rich text %s gives %s', (platform, pressed, richText, shortcut) => {
  const key = { metaKey: false, ctrlKey: false, altKey: false, shiftKey: false, ...pressed }
  expect(appShortcutFor(key, platform, { richText })).toBe(shortcut)
})
