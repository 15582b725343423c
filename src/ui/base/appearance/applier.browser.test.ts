import { afterEach, expect, test } from 'vitest'
import type { WindowAppearance } from '#bridge/records.ts'
import { lastViewRulesElement } from '#shared/last-view.ts'
import '../../styles.css'
import { createAppearanceApplier } from './applier.ts'
import { contrastRatio } from './colour.ts'
import { deriveCompatVariables } from './compat-variables.ts'
import { colorTokenVariables } from './palette.ts'
import { defaultTheme } from './presets.ts'
import { createAppearanceStore } from './store.ts'

const root = document.documentElement
const nativeFailure = 'The app theme changed, but native window appearance could not be updated.'

let dispose = () => {}
afterEach(() => {
  dispose()
  root.removeAttribute('style')
  root.removeAttribute('class')
})

function start(setWindowTheme: (appearance: WindowAppearance) => Promise<void> = async () => {}) {
  const systemDarkQuery = matchMedia('(prefers-color-scheme: dark)')
  const store = createAppearanceStore({ get: () => null, set: () => {} }, systemDarkQuery.matches)
  const applier = createAppearanceApplier({ store, systemDarkQuery, setWindowTheme })
  dispose = applier.dispose
  return { store, applier }
}

/** What the page makes of a CSS colour, as red, green, blue and opacity. */
function computed(color: string): number[] {
  const probe = document.createElement('canvas')
  document.body.append(probe)
  probe.style.color = color
  const context = probe.getContext('2d', { willReadFrequently: true })!
  context.fillStyle = getComputedStyle(probe).color
  context.fillRect(0, 0, 1, 1)
  probe.remove()
  return [...context.getImageData(0, 0, 1, 1).data]
}

const names = [
  ...Object.values(colorTokenVariables),
  ...deriveCompatVariables(defaultTheme.light).map(([name]) => name),
].filter((name) => !name.endsWith('opacity'))

test.for(['light', 'dark'] as const)('the first paint in %s already has the colours of the default theme', (scheme) => {
  root.className = scheme
  // The stylesheet's tints of the status tones are a little stronger.
  const checked = names.filter((name) => !/tone-\w+-subtle/.test(name))
  const colors = () => checked.map((name) => [name, ...computed(`var(${name})`)])
  const firstPaint = colors()
  start().store.setMode(scheme)
  expect(colors()).toEqual(firstPaint)
})

test('choosing dark on a light desktop colours everything dark', () => {
  expect(matchMedia('(prefers-color-scheme: dark)').matches).toBe(false)
  const { store } = start()
  store.setMode('dark')

  const dark = [23, 23, 23, 255]
  expect(computed('var(--color-bg)')).toEqual(dark)
  expect(computed('var(--color-canvas)')).toEqual(dark)
  expect(computed('var(--color-frost)')[3]).toBe(26)
  expect(computed('light-dark(#fafafa, #171717)')).toEqual(dark)
  expect(computed('var(--lightningcss-light, #fafafa) var(--lightningcss-dark, #171717)')).toEqual(dark)
  expect(computed('Canvas')[0]).toBeLessThan(64)
  store.setMode('light')
  expect(computed('var(--lightningcss-light, #fafafa) var(--lightningcss-dark, #171717)')).toEqual([250, 250, 250, 255])
})

test('whatever colours are picked, text can be seen, also beside the page', () => {
  const { store } = start()
  store.setMode('light')
  store.setColor('light', 'foreground', '#fafafa')
  expect(computed('var(--color-fg)')).toEqual([23, 23, 23, 255])

  store.setColor('light', 'sidebar', '#101828')
  const sidebar = document.body.appendChild(document.createElement('div'))
  sidebar.className = 'desktop-sidebar'
  expect(getComputedStyle(sidebar).getPropertyValue('--color-fg')).toBe('#ffffff')
  store.setColor('light', 'sidebar', '#ffffff')
  expect(getComputedStyle(sidebar).getPropertyValue('--color-fg')).toBe('#171717')
  sidebar.remove()
})

test('the inks that the sidebar had at the last start leave with their theme', () => {
  const style = document.head.appendChild(document.createElement('style'))
  style.id = lastViewRulesElement
  style.textContent = '.desktop-sidebar { --color-fg: #ffffff }'
  start().store.setMode('light')
  const sidebar = document.body.appendChild(document.createElement('div'))
  sidebar.className = 'desktop-sidebar'
  expect(getComputedStyle(sidebar).getPropertyValue('--color-fg')).toBe(defaultTheme.light.foreground)
  sidebar.remove()
})

test.for([
  ['light', '#8c53cf', '#ffffff'],
  ['light', '#3b82f6', '#ffffff'],
  ['dark', '#5c7f18', '#000000'],
] as const)('in a %s scheme on %s, text in %s can be seen in menus, cards and the message box', (picked) => {
  const [scheme, background, foreground] = picked
  const { store } = start()
  store.setMode(scheme)
  store.setColor(scheme, 'background', background)
  store.setColor(scheme, 'foreground', foreground)
  const hex = (name: string) => {
    const channels = computed(`var(--color-${name})`).slice(0, 3)
    return `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`
  }
  for (const ground of ['menu', 'raised', 'composer']) {
    for (const ink of ['fg', 'tone-danger']) {
      expect(contrastRatio(hex(ink), hex(ground)), `${ink} on ${ground}`).toBeGreaterThan(3)
    }
  }
})

test('only the latest change tells whether the window followed', async () => {
  const calls: (PromiseWithResolvers<void> & { appearance: WindowAppearance })[] = []
  const { store, applier } = start((appearance) => {
    const call = { ...Promise.withResolvers<void>(), appearance }
    calls.push(call)
    return call.promise
  })
  store.setMode('dark')
  store.setMode('light')
  expect(calls.at(1)!.appearance).toEqual({
    mode: 'dark',
    background: '#171717',
    foreground: '#eeeeee',
    titleBar: '#020202',
    translucent: true,
  })

  calls[2]!.reject(new Error('no window'))
  await expect.poll(() => applier.getNativeError()).toBe(nativeFailure)
  calls[1]!.resolve()
  await calls[1]!.promise
  expect(applier.getNativeError()).toBe(nativeFailure)

  store.setTranslucent(false)
  calls[3]!.resolve()
  await expect.poll(() => applier.getNativeError()).toBeNull()
})
