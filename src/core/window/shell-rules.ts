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
