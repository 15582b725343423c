import { describe, expect, test, vi } from 'vitest'
import { normalizeHexColor } from './colour.ts'
import { defaultAppearancePreferences } from './preferences.ts'
import { defaultTheme, themePresets } from './presets.ts'
import { createAppearanceStore } from './store.ts'

const key = 'quillmar.desktop.appearance.v1'
const readError = 'Appearance preferences could not be read.'

function setUp(stored?: unknown, systemDark = false) {
  const entries = new Map<string, string>()
  if (stored !== undefined) entries.set(key, typeof stored === 'string' ? stored : JSON.stringify(stored))
  const storage = {
    get: (name: string) => entries.get(name) ?? null,
    set: vi.fn((name, text) => void entries.set(name, text)),
  }
  let count = 0
  const open = () => createAppearanceStore(storage, systemDark, () => `id-${++count}`)
  return { store: open(), open, storage, entries }
}

const saved = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ ...defaultTheme, id: `custom-${index}`, name: `Theme ${index}` }))

test('every change outlives the page', () => {
  const { store, open } = setUp()
  store.setMode('dark')
  store.setTranslucent(false)
  store.selectTheme(themePresets[3]!)
  store.setColor('dark', 'accent', 'F0A')
  store.saveTheme('  Night  ')
  const { settings, scheme, error } = open().getSnapshot()
  expect(settings).toEqual(store.getSnapshot().settings)
  expect(settings.theme).toMatchObject({ id: 'custom-id-1', name: 'Night', dark: { accent: '#ff00aa' } })
  expect(settings.saved).toEqual([settings.theme])
  expect([scheme, error]).toEqual(['dark', null])
})

describe('a stored record', () => {
  test('that cannot be read gives the defaults, and stays until the next change', () => {
    for (const text of ['{', '7', 'null']) {
      const { store, entries } = setUp(text)
      expect(store.getSnapshot()).toEqual({ settings: defaultAppearancePreferences, scheme: 'light', error: readError })
      expect(entries.get(key)).toBe(text)
      store.setMode('dark')
      expect(store.getSnapshot().error).toBeNull()
      expect(entries.get(key)).toContain('"dark"')
    }
  })

  test('with one damaged theme keeps the others', () => {
    const themes: object[] = saved(3)
    themes[1] = { ...defaultTheme, light: { ...defaultTheme.light, accent: 'red; }' } }
    const { store } = setUp({ ...defaultAppearancePreferences, mode: 'dark', saved: themes })
    const { settings, error } = store.getSnapshot()
    expect(settings.saved.map(({ id }) => id)).toEqual(['custom-0', 'custom-2'])
    expect([settings.mode, error]).toEqual(['dark', readError])
  })
})

test('a change holds for the session when it cannot be stored', () => {
  const { store, storage } = setUp()
  storage.set.mockImplementationOnce(() => {
    throw new Error('full')
  })
  store.setMode('dark')
  expect(store.getSnapshot()).toMatchObject({ scheme: 'dark', error: expect.stringContaining('could not be saved') })
  store.setTranslucent(false)
  expect(store.getSnapshot().error).toBeNull()
})

test('editing a colour leaves the preset alone and makes the theme a custom one', () => {
  const { store, storage } = setUp()
  const changed = vi.fn()
  store.subscribe(changed)
  expect(store.setColor('light', 'accent', defaultTheme.light.accent.toUpperCase())).toBe(true)
  expect(store.setColor('light', 'accent', '#7aa2f')).toBe(false)
  expect([changed, storage.set].map((spy) => spy.mock.calls.length)).toEqual([0, 0])

  expect(store.setColor('light', 'accent', '#7aa2f7')).toBe(true)
  expect(store.getSnapshot().settings.theme).toEqual({
    id: 'custom',
    name: 'Custom',
    light: { ...defaultTheme.light, accent: '#7aa2f7' },
    dark: defaultTheme.dark,
  })
  expect(store.presets[0]!.light.accent).toBe('#f1f93b')
})

test('theme names and the number of themes have limits', () => {
  const nameMessage = 'Use a theme name between 1 and 60 characters.'
  const { store } = setUp({ ...defaultAppearancePreferences, saved: saved(39) })
  for (const name of ['', '   ', 'x'.repeat(61)]) expect(() => store.saveTheme(name)).toThrow(nameMessage)
  store.saveTheme(` ${'x'.repeat(60)} `)
  expect(() => store.saveTheme('One more')).toThrow('Remove a saved theme before adding another.')
  expect(() => store.saveTheme(' ')).toThrow(nameMessage)
})

test('removing the current theme and resetting both spare what they should', () => {
  const { store } = setUp({ ...defaultAppearancePreferences, mode: 'light', translucent: false, saved: saved(2) })
  store.selectTheme(store.getSnapshot().settings.saved[1]!)
  store.removeTheme('custom-1')
  expect(store.getSnapshot().settings.theme.id).toBe('custom-1')
  store.reset()
  expect(store.getSnapshot().settings).toEqual({ ...defaultAppearancePreferences, saved: saved(1) })
})

test('the system decides the scheme only when asked to', () => {
  const { store, storage } = setUp()
  store.systemChanged(true)
  expect(store.getSnapshot().scheme).toBe('dark')
  expect(storage.set).not.toHaveBeenCalled()
  store.setMode('light')
  store.systemChanged(true)
  expect(store.getSnapshot().scheme).toBe('light')
})

test('colours are taken as people type them', () => {
  const typed = ['#7AA2F7', ' 7aa2f7', '#fff', 'abc', '#7aa2f', 'red', '##fff', '']
  expect(typed.map(normalizeHexColor)).toEqual(['#7aa2f7', '#7aa2f7', '#ffffff', '#aabbcc', null, null, null, null])
})
