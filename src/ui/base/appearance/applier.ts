import type { DesktopBridge } from '#bridge/operations.ts'
import { lastViewRulesElement } from '#shared/last-view.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import type { StyleVariable } from './glass-variables.ts'
import { paletteVariables, sidebarVariables, withVisibleText } from './palette-variables.ts'
import type { Scheme, ThemePalette } from './presets.ts'
import type { AppearanceStore } from './store.ts'

export interface AppearanceApplier {
  getNativeError(): string | null
  subscribe(listener: () => void): () => void
  dispose(): void
}

interface ApplierCollaborators {
  readonly store: AppearanceStore
  readonly systemDarkQuery: MediaQueryList
  readonly setWindowTheme: DesktopBridge['setWindowTheme'] | undefined
}

/** The window's own title bar stays neutral under every theme: the default tones of the `window` colour. */
export const titleBarColors = { light: '#eeeeee', dark: '#020202' } as const satisfies Record<Scheme, string>

const nativeFailure = 'The app theme changed, but native window appearance could not be updated.'

/**
 * The build may rewrite `light-dark()` into a pair of these variables, which then follow the system.
 * `initial` lets a value through, and a single space switches it off.
 */
const schemeSwitchVariables = {
  light: [
    ['--lightningcss-light', 'initial'],
    ['--lightningcss-dark', ' '],
  ],
  dark: [
    ['--lightningcss-light', ' '],
    ['--lightningcss-dark', 'initial'],
  ],
} as const satisfies Record<Scheme, readonly StyleVariable[]>

/** Makes a change of colours at once, where every element would otherwise fade in its own time. */
function withoutTransitions(change: () => void): void {
  const still = new CSSStyleSheet()
  still.replaceSync('*, *::before, *::after { transition: none !important }')
  document.adoptedStyleSheets.push(still)
  change()
  // Reading a colour makes the page compute its styles while the rule is in force.
  getComputedStyle(document.documentElement).getPropertyValue('color')
  requestAnimationFrame(() => {
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((sheet) => sheet !== still)
  })
}

/** Keeps the document's colours and the window's own frame in step with the store. */
export function createAppearanceApplier({
  store,
  systemDarkQuery,
  setWindowTheme,
}: ApplierCollaborators): AppearanceApplier {
  const nativeError = createSnapshotStore<string | null>(null)
  const disposal = new AbortController()
  const sidebarStyles = new CSSStyleSheet()
  document.adoptedStyleSheets.push(sidebarStyles)
  let generation = 0

  async function updateWindow(scheme: Scheme, palette: ThemePalette): Promise<void> {
    const current = ++generation
    if (!setWindowTheme) return
    const { mode, translucent } = store.getSnapshot().settings
    const { background, foreground } = palette
    let failure: string | null = null
    try {
      await setWindowTheme({ mode, background, foreground, titleBar: titleBarColors[scheme], translucent })
    } catch {
      failure = nativeFailure
    }
    if (!disposal.signal.aborted && current === generation) nativeError.set(failure)
  }

  function apply(): void {
    const { settings, scheme } = store.getSnapshot()
    const palette = withVisibleText(settings.theme[scheme])
    const root = document.documentElement
    root.classList.toggle('dark', scheme === 'dark')
    root.style.colorScheme = scheme
    root.dataset.translucentSidebar = String(settings.translucent)
    for (const [name, value] of [...schemeSwitchVariables[scheme], ...paletteVariables(palette)]) {
      // The last view has most of them already, and each change would cost the styles of all that it shows.
      if (root.style.getPropertyValue(name) !== value) root.style.setProperty(name, value)
    }
    const ownColors = sidebarVariables(palette).map(([name, value]) => `${name}: ${value};`)
    sidebarStyles.replaceSync(`.desktop-sidebar { ${ownColors.join(' ')} }`)
    void updateWindow(scheme, palette)
  }

  const unsubscribe = store.subscribe(() => withoutTransitions(apply))
  disposal.signal.addEventListener('abort', unsubscribe)
  systemDarkQuery.addEventListener('change', () => store.systemChanged(systemDarkQuery.matches), {
    signal: disposal.signal,
  })
  // Nothing is drawn yet that could fade.
  apply()
  // Those of the last start would outlive their theme.
  document.getElementById(lastViewRulesElement)?.remove()

  return {
    getNativeError: nativeError.getSnapshot,
    subscribe: nativeError.subscribe,
    dispose: () => disposal.abort(),
  }
}
