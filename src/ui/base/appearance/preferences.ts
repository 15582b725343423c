import { isObject, isOneOf, isText } from '#shared/checks.ts'
import { isHexColor } from './colour.ts'
import { defaultTheme, paletteFields, type Scheme, type Theme, type ThemePalette } from './presets.ts'

const appearanceModes = ['system', 'light', 'dark'] as const
export type AppearanceMode = (typeof appearanceModes)[number]

export interface AppearancePreferences {
  readonly mode: AppearanceMode
  /** Lets the desktop shine through the sidebar where the system can do that. */
  readonly translucent: boolean
  /** A full copy, so that it keeps its colours when presets or saved themes change. */
  readonly theme: Theme
  readonly saved: readonly Theme[]
}

export const savedThemeLimit = 40
export const themeNameLimit = 60

export const defaultAppearancePreferences: AppearancePreferences = {
  mode: 'system',
  translucent: true,
  theme: defaultTheme,
  saved: [],
}

export function resolveScheme(mode: AppearanceMode, systemDark: boolean): Scheme {
  if (mode !== 'system') return mode
  return systemDark ? 'dark' : 'light'
}

function checkedPalette(value: unknown): ThemePalette | null {
  if (!isObject(value) || !paletteFields.every((field) => isHexColor(value[field]))) return null
  return Object.fromEntries(
    paletteFields.map((field) => [field, (value[field] as string).toLowerCase()]),
  ) as unknown as ThemePalette
}

/** A clean copy of a usable theme; fails with "Invalid theme" for anything else. */
export function validateTheme(value: unknown): Theme {
  const light = isObject(value) && checkedPalette(value.light)
  const dark = isObject(value) && checkedPalette(value.dark)
  if (!light || !dark || !isText(value.id, 100) || !isText(value.name, themeNameLimit)) throw new Error('Invalid theme')
  return { id: value.id, name: value.name, light, dark }
}

function checkedTheme(value: unknown): Theme | null {
  try {
    return validateTheme(value)
  } catch {
    return null
  }
}

/**
 * Keeps every usable part of a stored record, so that one damaged theme does not cost the others.
 * `damaged` tells that something had to be left out.
 */
export function parseAppearancePreferences(value: unknown): {
  preferences: AppearancePreferences
  damaged: boolean
} {
  if (!isObject(value)) return { preferences: defaultAppearancePreferences, damaged: true }
  const defaults = defaultAppearancePreferences
  const entries = Array.isArray(value.saved) ? value.saved : []
  const saved = entries.map(checkedTheme).filter((theme) => theme !== null)
  const mode = isOneOf(appearanceModes, value.mode) ? value.mode : null
  const translucent = typeof value.translucent === 'boolean' ? value.translucent : null
  const theme = checkedTheme(value.theme)
  return {
    preferences: {
      mode: mode ?? defaults.mode,
      translucent: translucent ?? defaults.translucent,
      theme: theme ?? defaults.theme,
      saved: saved.slice(0, savedThemeLimit),
    },
    damaged:
      mode === null ||
      translucent === null ||
      theme === null ||
      !Array.isArray(value.saved) ||
      saved.length !== entries.length ||
      saved.length > savedThemeLimit,
  }
}
