import { type RefObject, useEffect } from 'react'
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
      const key = event.key.toLowerCase()
      const { extensionPopup, activeId } = client.getSnapshot()
      if (!['l', 't', 'w', 'r'].includes(key)) return
      if (extensionPopup ? key !== 'w' : focused?.closest('[role="dialog"]')) return
      event.preventDefault()
      event.stopPropagation()
      if (extensionPopup) client.closeExtensionPopup()
      else if (key === 'l') {
        address.current?.focus()
        address.current?.select()
      } else if (key === 't') onNewTab()
      else if (key === 'r') client.reload()
      else if (activeId !== null) onCloseTab(activeId)
    }
    document.addEventListener('keydown', act, true)
    return () => document.removeEventListener('keydown', act, true)
  }, [client, section, address, onNewTab, onCloseTab])
}
