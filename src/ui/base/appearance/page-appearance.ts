import { useSyncExternalStore } from 'react'
import { pageBridge } from '../common/page-bridge.ts'
import { createAppearanceApplier } from './applier.ts'
import { type AppearanceSnapshot, createAppearanceStore } from './store.ts'

/** The page's one appearance. It takes effect when this module loads, before anything is drawn. */

const systemDarkQuery = matchMedia('(prefers-color-scheme: dark)')

export const appearanceStore = createAppearanceStore(
  {
    // Asked for anew each time, since a page without storage fails on the first mention of it.
    get: (key) => localStorage.getItem(key),
    set: (key, value) => localStorage.setItem(key, value),
  },
  systemDarkQuery.matches,
)

export const appearanceApplier = createAppearanceApplier({
  store: appearanceStore,
  systemDarkQuery,
  setWindowTheme: pageBridge.setWindowTheme,
})

export function useAppearance(): AppearanceSnapshot {
  return useSyncExternalStore(appearanceStore.subscribe, appearanceStore.getSnapshot)
}

export function useNativeAppearanceError(): string | null {
  return useSyncExternalStore(appearanceApplier.subscribe, appearanceApplier.getNativeError)
}
