import { useEffect, useEffectEvent } from 'react'
import type { AppShortcut } from '#bridge/records.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { shortcutFor } from './shortcuts.ts'

/** Also takes the shortcuts that the core reports, from where the page does not see the keys. */
export function useAppShortcuts(run: (shortcut: AppShortcut) => void): void {
  const onShortcut = useEffectEvent(run)
  useEffect(() => {
    const end = new AbortController()
    const onKeyDown = (event: KeyboardEvent) => {
      const shortcut = shortcutFor(event, pageBridge.appInfo?.platform)
      if (!shortcut) return
      event.preventDefault()
      event.stopPropagation()
      closeOpenMenu()
      onShortcut(shortcut)
    }
    addEventListener('keydown', onKeyDown, { capture: true, signal: end.signal })
    const unsubscribe = pageBridge.onAppShortcut?.((shortcut) => onShortcut(shortcut))
    return () => {
      end.abort()
      unsubscribe?.()
    }
  }, [])
}

/** It would stay above whatever the shortcut opens. */
function closeOpenMenu(): void {
  const menu = document.activeElement?.closest('[role="menu"]')
  menu?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
}
