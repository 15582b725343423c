import { type RefObject, useEffect } from 'react'
import { shortcutLetter } from '#shared/page-stream/keys.ts'
import type { RemoteBrowserClient } from './client/snapshot.ts'

export interface BrowserShortcutOptions {
  readonly client: RemoteBrowserClient
  readonly section: RefObject<HTMLElement | null>
  readonly address: RefObject<HTMLInputElement | null>
  readonly onNewTab: () => void
  readonly onCloseTab: (targetId: string) => void
}

/** The keys that every browser has, while the focus is in this one. */
export function useBrowserShortcuts({ client, section, address, onNewTab, onCloseTab }: BrowserShortcutOptions): void {
  useEffect(() => {
    const act = (event: KeyboardEvent) => {
      const focused = document.activeElement
      if (!(event.ctrlKey || event.metaKey) || !section.current?.contains(focused)) return
      const letter = shortcutLetter(event)
      const { extensionPopup, activeId } = client.getSnapshot()
      if (!['L', 'T', 'W', 'R'].includes(letter)) return
      if (extensionPopup ? letter !== 'W' : focused?.closest('[role="dialog"]')) return
      event.preventDefault()
      event.stopPropagation()
      if (extensionPopup) client.closeExtensionPopup()
      else if (letter === 'L') {
        address.current?.focus()
        address.current?.select()
      } else if (letter === 'T') onNewTab()
      else if (letter === 'R') client.reload()
      else if (activeId !== null) onCloseTab(activeId)
    }
    document.addEventListener('keydown', act, true)
    return () => document.removeEventListener('keydown', act, true)
  }, [client, section, address, onNewTab, onCloseTab])
}
