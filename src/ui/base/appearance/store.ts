import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { normalizeHexColor } from './colour.ts'
import {
  type AppearanceMode,
  type AppearancePreferences,
  defaultAppearancePreferences,
  parseAppearancePreferences,
  resolveScheme,
  savedThemeLimit,
  themeNameLimit,
  validateTheme,
} from './preferences.ts'
import { type PaletteField, type Scheme, type Theme, themePresets } from './presets.ts'

export interface AppearanceSnapshot {
  readonly settings: AppearancePreferences
  readonly scheme: Scheme
  readonly error: string | null
}

export interface KeyValueStorage {
  get(key: string): string | null
  set(key: string, value: string): void
}

export interface AppearanceStore extends ReadableStore<AppearanceSnapshot> {
  readonly presets: readonly Theme[]
  systemChanged(systemDark: boolean): void
  setMode(mode: AppearanceMode): void
  setTranslucent(translucent: boolean): void
  /** Fails with "Invalid theme". */
  selectTheme(theme: Theme): void
  /** Tells whether the text was a usable colour. */
  setColor(scheme: Scheme, field: PaletteField, text: string): boolean
  /** Fails with a message for the person. */
  saveTheme(name: string): void
  removeTheme(id: string): void
  /** Back to the defaults; saved themes stay. */
  reset(): void
}

const storageKey = 'quillmar.desktop.appearance.v1'
const readError = 'Appearance preferences could not be read.'
const writeError = 'Changes apply for this session, but could not be saved. Check local storage and try again.'

function readPreferences(storage: KeyValueStorage): { settings: AppearancePreferences; error: string | null } {
  try {
    const text = storage.get(storageKey)
    if (text === null) return { settings: defaultAppearancePreferences, error: null }
    const { preferences, damaged } = parseAppearancePreferences(JSON.parse(text))
    return { settings: preferences, error: damaged ? readError : null }
  } catch {
    return { settings: defaultAppearancePreferences, error: readError }
  }
}

export function createAppearanceStore(
  storage: KeyValueStorage,
  systemDark: boolean,
  newId: () => string = () => crypto.randomUUID(),
): AppearanceStore {
  const initial = readPreferences(storage)
  const store = createSnapshotStore<AppearanceSnapshot>({
    ...initial,
    scheme: resolveScheme(initial.settings.mode, systemDark),
  })
  const current = () => store.getSnapshot().settings

  function publish(settings: AppearancePreferences, error: string | null): void {
    store.set({ settings, scheme: resolveScheme(settings.mode, systemDark), error })
  }

  function write(change: Partial<AppearancePreferences>): void {
    const settings = { ...current(), ...change }
    let error: string | null = null
    try {
      storage.set(storageKey, JSON.stringify(settings))
    } catch {
      error = writeError
    }
    publish(settings, error)
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    presets: themePresets,
    systemChanged(dark) {
      systemDark = dark
      publish(current(), store.getSnapshot().error)
    },
    setMode: (mode) => write({ mode }),
    setTranslucent: (translucent) => write({ translucent }),
    selectTheme: (theme) => write({ theme: validateTheme(theme) }),
    setColor(scheme, field, text) {
      const color = normalizeHexColor(text)
      if (color === null) return false
      const { theme } = current()
      if (theme[scheme][field] === color) return true
      write({ theme: { ...theme, id: 'custom', name: 'Custom', [scheme]: { ...theme[scheme], [field]: color } } })
      return true
    },
    saveTheme(name) {
      const trimmed = name.trim()
      if (trimmed === '' || trimmed.length > themeNameLimit) {
        throw new Error(`Use a theme name between 1 and ${themeNameLimit} characters.`)
      }
      const { theme, saved } = current()
      if (saved.length >= savedThemeLimit) throw new Error('Remove a saved theme before adding another.')
      const copy = { ...theme, id: `custom-${newId()}`, name: trimmed }
      write({ theme: copy, saved: [...saved, copy] })
    },
    removeTheme: (id) => write({ saved: current().saved.filter((theme) => theme.id !== id) }),
    reset: () => write({ ...defaultAppearancePreferences, saved: current().saved }),
  }
}
