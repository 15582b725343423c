import { bestTextColor, mixColor } from './colour.ts'
import { deriveGlassVariables, type StyleVariable } from './glass-variables.ts'
import { readableColors } from './palette.ts'
import type { ThemePalette } from './presets.ts'

/** The same palette under the common names that the window's layout and some screens use. */
export function deriveCompatVariables(palette: ThemePalette): StyleVariable[] {
  const { accent, background, foreground, sidebar } = palette
  const { mutedInk, sidebarInk, action, sidebarAction } = readableColors(palette)
  const wash = (share: number) => mixColor(background, foreground, share)

  return [
    ['--background', background],
    ['--foreground', foreground],
    ['--card', wash(0.04)],
    ['--popover', wash(0.04)],
    ['--card-foreground', foreground],
    ['--popover-foreground', foreground],
    ['--secondary-foreground', foreground],
    ['--accent-foreground', foreground],
    ['--primary', action],
    ['--primary-foreground', bestTextColor(action)],
    ['--secondary', wash(0.08)],
    ['--muted', wash(0.08)],
    ['--muted-foreground', mutedInk],
    ['--accent', mixColor(background, accent, 0.13)],
    ['--border', wash(0.16)],
    ['--input', wash(0.2)],
    ['--ring', accent],
    ['--sidebar-ring', accent],
    ['--sidebar', sidebar],
    ['--sidebar-foreground', sidebarInk],
    ['--sidebar-accent-foreground', sidebarInk],
    ['--sidebar-primary', sidebarAction],
    ['--sidebar-primary-foreground', bestTextColor(sidebarAction)],
    ['--sidebar-accent', mixColor(sidebar, sidebarInk, 0.1)],
    ['--sidebar-border', mixColor(sidebar, sidebarInk, 0.16)],
    ...deriveGlassVariables(palette, sidebarInk),
  ]
}
