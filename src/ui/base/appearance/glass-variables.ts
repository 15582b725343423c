import { bestTextColor, contrastRatio, mixColor, textContrast } from './colour.ts'
import type { ThemePalette } from './presets.ts'

export type StyleVariable = readonly [name: string, value: string]

const inkContrast = 6.5

/** Halves the tint until it is readable, and gives it up when it is too faint to be seen. */
function strongestTint(start: number, isReadable: (percent: number) => boolean): number {
  let percent = start
  while (percent > 0 && !isReadable(percent)) percent = percent < 0.1 ? 0 : percent / 2
  return percent
}

/**
 * The sidebar's colour is laid over whatever lies behind the window. Its text has to stay readable over the two
 * extremes, a black and a white desktop.
 */
export function deriveGlassVariables({ sidebar }: ThemePalette, sidebarInk: string): StyleVariable[] {
  const ink = bestTextColor(sidebar)
  const dark = ink === '#ffffff'
  const isReadableOn = (surface: string) => contrastRatio(ink, surface) >= textContrast
  const backdropsAt = (percent: number) =>
    ['#000000', '#ffffff'].map((desktop) => mixColor(desktop, sidebar, percent / 100))
  const tinted = (surface: string, percent: number) => mixColor(surface, sidebarInk, percent / 100)

  let opacity = dark ? 88 : 82
  while (opacity < 100 && !backdropsAt(opacity).every(isReadableOn)) opacity++
  const backdrops = backdropsAt(opacity)

  const hover = strongestTint(dark ? 8 : 5, (percent) =>
    backdrops.every((backdrop) => isReadableOn(tinted(backdrop, percent))),
  )
  const selection = tinted(
    sidebar,
    strongestTint(dark ? 20 : 6, (percent) => isReadableOn(tinted(sidebar, percent))),
  )

  const surfaces = [...backdrops, ...backdrops.map((backdrop) => tinted(backdrop, hover)), selection]
  const reachInk = (start: string, target: number): string => {
    for (let step = 0; step <= 100; step++) {
      const candidate = mixColor(start, ink, step / 100)
      if (surfaces.every((surface) => contrastRatio(candidate, surface) >= target)) return candidate
    }
    return ink
  }

  return [
    ['--desktop-glass-opacity', `${opacity}%`],
    ['--desktop-glass-hover-opacity', `${hover}%`],
    ['--desktop-glass-selection', selection],
    ['--desktop-glass-ink', reachInk(sidebarInk, inkContrast)],
    ['--desktop-glass-ink-secondary', reachInk(mixColor(sidebarInk, sidebar, 0.18), textContrast)],
  ]
}
