import { deriveCompatVariables } from './compat-variables.ts'
import { bestTextColor, contrastRatio, edgeContrast, textContrast } from './colour.ts'
import type { StyleVariable } from './glass-variables.ts'
import { colorTokenVariables, type ColorTokens, derivePalette, readableColors } from './palette.ts'
import type { ThemePalette } from './presets.ts'

export function tokenVariables(palette: ThemePalette): StyleVariable[] {
  const tokens = derivePalette(palette)
  const names = Object.entries(colorTokenVariables) as [keyof ColorTokens, string][]
  return names.map(([key, name]) => [name, tokens[key]])
}

/** Everything that the page draws in the colours of a palette. */
export const paletteVariables = (palette: ThemePalette): StyleVariable[] => [
  ...deriveCompatVariables(palette),
  ...tokenVariables(palette),
]

/** Text below this contrast cannot be seen, and with it the way back to the colours would be gone. */
const visibleContrast = 2

export function withVisibleText(palette: ThemePalette): ThemePalette {
  const { background, foreground } = palette
  if (contrastRatio(foreground, background) >= visibleContrast) return palette
  return { ...palette, foreground: bestTextColor(background) }
}

/**
 * The tokens inside a sidebar on which the page's own cannot be read, such as a dark one beside a light page: the same
 * palette with the sidebar as its ground. Empty for every other sidebar.
 */
export function sidebarVariables(palette: ThemePalette): StyleVariable[] {
  const { sidebar } = palette
  const { mutedInk, sidebarInk, action } = readableColors(palette)
  const isReadable = contrastRatio(mutedInk, sidebar) >= textContrast && contrastRatio(action, sidebar) >= edgeContrast
  return isReadable ? [] : tokenVariables({ ...palette, background: sidebar, foreground: sidebarInk })
}
