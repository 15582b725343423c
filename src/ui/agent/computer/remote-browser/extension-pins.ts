import type { BrowserExtension } from './client/snapshot.ts'

export const maxPinnedExtensions = 3

const isInstalled = (extensions: readonly BrowserExtension[]) => (id: string) =>
  extensions.some((extension) => extension.id === id)

export function pinnedExtensions(pins: readonly string[], extensions: readonly BrowserExtension[]): BrowserExtension[] {
  return pins.flatMap((id) => extensions.find((extension) => extension.id === id) ?? []).slice(0, maxPinnedExtensions)
}

/** Gives the same list when there is no room for another pin. */
export function togglePin(pins: readonly string[], extensions: readonly BrowserExtension[], id: string) {
  if (pins.includes(id)) return pins.filter((pin) => pin !== id)
  const hasExtension = isInstalled(extensions)
  if (pins.filter(hasExtension).length >= maxPinnedExtensions) return pins
  // A pin whose extension is gone makes room.
  const unused = pins.length >= maxPinnedExtensions ? pins.find((pin) => !hasExtension(pin)) : undefined
  return [...pins.filter((pin) => pin !== unused), id]
}

export const prunePins = (pins: readonly string[], extensions: readonly BrowserExtension[]): readonly string[] =>
  pins.filter(isInstalled(extensions))
