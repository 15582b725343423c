import { expect, test } from 'vitest'
import { contrastRatio, mixColor } from './colour.ts'
import { paletteVariables, sidebarVariables, withVisibleText } from './palette-variables.ts'
import { defaultTheme, themePresets, type ThemePalette } from './presets.ts'

const schemes = ['light', 'dark'] as const
const presetPalettes = themePresets.flatMap(({ name, ...theme }) =>
  schemes.map((scheme) => [`${name}, ${scheme}`, theme[scheme]] as const),
)

const variablesOf = (palette: ThemePalette) => new Map(paletteVariables(palette))

const grey = (background: string, foreground: string, sidebar: string): ThemePalette => ({
  accent: '#808080',
  background,
  foreground,
  sidebar,
})

test.for([
  ...presetPalettes,
  ['text as pale as the sidebar', grey('#ffffff', '#767676', '#767676')],
  ['a sidebar that no ink suits well', grey('#1e1e1e', '#ffffff', '#7b7b7b')],
] as const)('%s: text, edges and glass stay readable', ([, palette]) => {
  const variables = variablesOf(palette)
  const value = (name: string) => variables.get(name)!
  const contrast = (ink: string, surface: string) => contrastRatio(value(ink), value(surface))

  expect(contrast('--color-fg-muted', '--color-bg')).toBeGreaterThanOrEqual(4.5)
  expect(contrast('--color-fg-subtle', '--color-bg')).toBeGreaterThanOrEqual(4.5)
  // Nothing is readable on the selected rows of a palette whose own text barely is on its page.
  if (contrast('--color-fg', '--color-selected') >= 4.5) {
    for (const ink of ['fg-subtle', 'tone-danger', 'tone-success', 'tone-warning', 'tone-info']) {
      expect(contrast(`--color-${ink}`, '--color-selected')).toBeGreaterThanOrEqual(4.5)
    }
  }
  expect(contrast('--color-line-control', '--color-surface')).toBeGreaterThanOrEqual(3)
  expect(contrast('--color-action', '--color-bg')).toBeGreaterThanOrEqual(3)
  expect(contrast('--color-action-fg', '--color-action')).toBeGreaterThanOrEqual(4.5)
  expect(contrast('--color-brand-fg', '--color-brand')).toBeGreaterThanOrEqual(4.5)
  expect(contrast('--color-rail-fg', '--color-rail')).toBeGreaterThanOrEqual(4.5)
  expect(contrast('--sidebar-primary', '--sidebar')).toBeGreaterThanOrEqual(3)

  const opacity = Number.parseFloat(value('--desktop-glass-opacity')) / 100
  for (const desktop of ['#000000', '#ffffff']) {
    const glass = mixColor(desktop, palette.sidebar, opacity)
    expect(contrastRatio(value('--desktop-glass-ink'), glass)).toBeGreaterThanOrEqual(4.5)
    expect(contrastRatio(value('--desktop-glass-ink-secondary'), glass)).toBeGreaterThanOrEqual(4.5)
  }
})

test('a bright accent marks the brand, but does not carry text on a light page', () => {
  const variables = variablesOf(defaultTheme.light)
  const shown = ['--color-action', '--color-focus', '--primary', '--color-brand', '--ring'].map((name) =>
    variables.get(name),
  )
  expect(shown).toEqual(['#242424', '#242424', '#242424', '#f1f93b', '#f1f93b'])
})

test('text in the colour of its background still gives a whole palette', () => {
  const variables = variablesOf(grey('#888888', '#888888', '#888888'))
  expect(variables.get('--color-fg-muted')).toBe('#888888')
  expect([...variables.values()].every(Boolean)).toBe(true)
})

test.for([
  ['#ffffff', '#ffffff', '#171717'],
  ['#000000', '#222222', '#ffffff'],
  ['#808080', '#777777', '#171717'],
  ['#ffffff', '#999999', '#999999'],
])('text on %s in %s is drawn in %s', ([background, foreground, drawn]) => {
  expect(withVisibleText(grey(background!, foreground!, background!)).foreground).toBe(drawn)
})

test('a sidebar that turns away from the page has inks of its own, and the presets need none', () => {
  for (const [, palette] of presetPalettes) expect(sidebarVariables(palette)).toEqual([])
  const { light, dark } = defaultTheme
  for (const palette of [
    { ...light, sidebar: '#101828' },
    { ...dark, sidebar: '#ffffff' },
  ]) {
    const variables = new Map(sidebarVariables(palette))
    for (const ink of ['--color-fg', '--color-fg-muted', '--color-fg-subtle', '--color-focus']) {
      expect(contrastRatio(variables.get(ink)!, palette.sidebar)).toBeGreaterThanOrEqual(4.5)
    }
  }
})
