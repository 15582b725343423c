import { bestTextColor, contrastRatio, edgeContrast, mixColor, reachContrast, textContrast } from './colour.ts'
import type { ThemePalette } from './presets.ts'

/** Colours of states. They follow the theme no further than their text needs, so that red always means the same. */
export const statusToneColors = {
  light: { danger: '#c62828', success: '#1f7a3a', warning: '#8a5a00', info: '#1d5fd1' },
  dark: { danger: '#ff6467', success: '#5fd38a', warning: '#e7a226', info: '#7aa7ff' },
} as const

/** How much of its tone a button has at most, as the style sheet says. */
const strongestToneFill = { light: 0.15, dark: 0.18 }

export const colorTokenVariables = {
  bg: '--color-bg',
  fg: '--color-fg',
  fgMuted: '--color-fg-muted',
  fgQuiet: '--color-fg-quiet',
  fgSubtle: '--color-fg-subtle',
  window: '--color-window',
  surface: '--color-surface',
  raised: '--color-raised',
  menuDark: '--color-menu-dark',
  field: '--color-field',
  control: '--color-control',
  surfaceHover: '--color-surface-hover',
  surfacePressed: '--color-surface-pressed',
  surfaceSunken: '--color-surface-sunken',
  border: '--color-line',
  borderStrong: '--color-line-strong',
  borderControl: '--color-line-control',
  accent: '--color-brand',
  accentFg: '--color-brand-fg',
  primary: '--color-action',
  primaryFg: '--color-action-fg',
  accentSubtle: '--color-brand-subtle',
  ring: '--color-focus',
  inputRing: '--color-focus-input',
  danger: '--color-tone-danger',
  dangerSubtle: '--color-tone-danger-subtle',
  success: '--color-tone-success',
  successSubtle: '--color-tone-success-subtle',
  warning: '--color-tone-warning',
  warningSubtle: '--color-tone-warning-subtle',
  info: '--color-tone-info',
  infoSubtle: '--color-tone-info-subtle',
  inverse: '--color-inverse',
  inverseFg: '--color-inverse-fg',
  live: '--color-live',
  unread: '--color-unread',
  sidebar: '--color-rail',
  sidebarFg: '--color-rail-fg',
  sidebarHover: '--color-rail-hover',
  sidebarBorder: '--color-rail-line',
  selected: '--color-selected',
  thumb: '--color-thumb',
  trackOff: '--color-track-off',
  knobOff: '--color-knob-off',
  knob: '--color-knob',
  rangeMark: '--color-range-mark',
  highlight: '--color-highlight',
  overlay: '--color-overlay',
} as const

export type ColorTokens = Record<keyof typeof colorTokenVariables, string>

/** The theme's inks and accents after the contrast checks that every set of variables shares. */
export function readableColors({ accent, background, foreground, sidebar }: ThemePalette) {
  const muted = mixColor(foreground, background, 0.25)
  const sidebarInk = contrastRatio(foreground, sidebar) >= textContrast ? foreground : bestTextColor(sidebar)
  return {
    mutedInk: contrastRatio(muted, background) >= textContrast ? muted : foreground,
    sidebarInk,
    action: contrastRatio(accent, background) >= edgeContrast ? accent : foreground,
    sidebarAction: contrastRatio(accent, sidebar) >= edgeContrast ? accent : sidebarInk,
  }
}

const fade = (color: string, percent: number) => `color-mix(in srgb, ${color} ${percent}%, transparent)`

export function derivePalette(palette: ThemePalette): ColorTokens {
  const { accent, background: bg, foreground: fg, sidebar } = palette
  const { mutedInk, sidebarInk, action } = readableColors(palette)
  // What is dark has light text: a dark scheme may have a white background, and white text may stand on a bright one.
  const dark = contrastRatio(fg, '#ffffff') < contrastRatio(bg, '#ffffff')
  const wash = (share: number) => mixColor(bg, fg, share)
  const surface = wash(0.04)
  const raised = dark ? surface : mixColor(bg, '#ffffff', 0.7)
  const selected = wash(0.08)
  const tones = statusToneColors[dark ? 'dark' : 'light']
  const tint = (tone: string) => mixColor(bg, tone, dark ? 0.18 : 0.1)
  const bestInk = bestTextColor(bg)
  /** Where tones that are too faint lead to. Cards and menus are made for what is as light or dark as the text. */
  const strongestInk = (bestInk === '#ffffff') === dark ? bestInk : fg
  /** It also writes on a row that is selected, and on a button of its own colour under the pointer. */
  const legible = (tone: string) =>
    reachContrast(tone, strongestInk, textContrast, [
      selected,
      mixColor(dark ? raised : bg, tone, strongestToneFill[dark ? 'dark' : 'light']),
    ])

  return {
    bg,
    fg,
    fgMuted: mutedInk,
    fgQuiet: fade(mutedInk, 70),
    fgSubtle: reachContrast(mixColor(fg, bg, 0.45), fg, textContrast, [selected]),
    window: dark ? 'oklch(0.085 0 0)' : 'oklch(0.948 0 0)',
    surface,
    raised,
    menuDark: 'oklch(0.19 0 0)',
    field: dark ? fade(wash(0.2), 30) : 'transparent',
    control: dark ? fade(fg, 8) : wash(0.04),
    surfaceHover: wash(0.07),
    surfacePressed: wash(0.11),
    surfaceSunken: dark ? mixColor(bg, '#000000', 0.3) : wash(0.06),
    border: wash(0.16),
    borderStrong: wash(0.2),
    borderControl: reachContrast(bg, fg, edgeContrast, [surface]),
    accent,
    accentFg: bestTextColor(accent),
    primary: action,
    primaryFg: bestTextColor(action),
    accentSubtle: mixColor(bg, accent, 0.13),
    ring: action,
    inputRing: dark ? '#8b83ff' : '#0b00ff',
    danger: legible(tones.danger),
    dangerSubtle: tint(tones.danger),
    success: legible(tones.success),
    successSubtle: tint(tones.success),
    warning: legible(tones.warning),
    warningSubtle: tint(tones.warning),
    info: legible(tones.info),
    infoSubtle: tint(tones.info),
    inverse: '#171717',
    inverseFg: '#ffffff',
    live: '#10b981',
    unread: dark ? 'oklch(0.72 0.13 232)' : 'oklch(0.5 0.12 232)',
    sidebar,
    sidebarFg: sidebarInk,
    sidebarHover: mixColor(sidebar, sidebarInk, 0.08),
    sidebarBorder: mixColor(sidebar, sidebarInk, 0.16),
    selected,
    thumb: dark ? '#e8e8e8' : '#ffffff',
    trackOff: dark ? fade(wash(0.2), 80) : wash(0.2),
    knobOff: dark ? fg : bg,
    knob: '#ffffff',
    rangeMark: 'oklab(0.15 0 0 / 0.4)',
    highlight: dark ? 'rgb(255 255 255 / 0.07)' : 'rgb(255 255 255 / 0)',
    overlay: 'rgb(0 0 0 / 0.1)',
  }
}
