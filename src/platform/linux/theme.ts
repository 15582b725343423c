import type { Theme, ThemeSource } from '../contract.ts'
import { createEvent } from '../event.ts'
import type { SystemTheme } from './page-scripts/guard-page.ts'

export interface LinuxTheme extends Theme {
  /** The system's own wishes, as a page of ours sees them. */
  report(system: SystemTheme): void
}

export function createTheme(): LinuxTheme {
  const updated = createEvent()
  let source: ThemeSource = 'system'
  let system: SystemTheme = { isDark: false, isHighContrast: false, isTransparencyReduced: false }

  const usesDarkColors = () => (source === 'system' ? system.isDark : source === 'dark')
  const state = () => [usesDarkColors(), system.isHighContrast, system.isTransparencyReduced].join()
  const change = (apply: () => void) => {
    const before = state()
    apply()
    if (state() !== before) updated.raise()
  }

  return {
    setSource: (next) => change(() => (source = next)),
    usesDarkColors,
    usesHighContrast: () => system.isHighContrast,
    prefersReducedTransparency: () => system.isTransparencyReduced,
    onUpdated: updated.subscribe,
    report: ({ isDark, isHighContrast, isTransparencyReduced }) =>
      change(() => (system = { isDark, isHighContrast, isTransparencyReduced })),
  }
}
