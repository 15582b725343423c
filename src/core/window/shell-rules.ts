import type { AppShortcut } from '#bridge/records.ts'
import type { MenuItem, WindowPermission } from '#platform/contract.ts'
import { normalizeWebUrl } from '#shared/web-address.ts'

/** All that the window's own page may use; cameras, screens and places are never among it. */
export const windowPermissions: readonly WindowPermission[] = ['fullscreen', 'microphone']

const maxClipboardLength = 8192

export function checkClipboardText(value: unknown): string {
  if (typeof value !== 'string' || value.length < 1 || value.length > maxClipboardLength) {
    throw new Error('Invalid clipboard text')
  }
  return value
}

export interface LinkActions {
  open(address: string): void
  copy(address: string): void
}

export function linkContextMenu(address: string, actions: LinkActions): MenuItem[] {
  const link = normalizeWebUrl(address)
  if (!link) return []
  return [
    { label: 'Open Link in Default Browser', run: () => actions.open(link) },
    { label: 'Copy Link', run: () => actions.copy(link) },
  ]
}

export interface PressedKey {
  readonly key: string
  readonly metaKey: boolean
  readonly ctrlKey: boolean
  readonly altKey: boolean
  readonly shiftKey: boolean
}

export function appShortcutFor(
  { key, metaKey, ctrlKey, altKey, shiftKey }: PressedKey,
  platform: NodeJS.Platform,
  { richText }: { readonly richText: boolean },
): AppShortcut | null {
  const hasModifier = platform === 'darwin' ? metaKey && !ctrlKey : ctrlKey && !metaKey
  if (!hasModifier || altKey || shiftKey) return null
  if (key.toLowerCase() === 'k') return 'command-menu'
  return key.toLowerCase() === 'b' && !richText ? 'toggle-sidebar' : null
}
