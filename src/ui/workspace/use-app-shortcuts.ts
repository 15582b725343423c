import { useEffect, useEffectEvent } from 'react'
import type { AppShortcut } from '#bridge/records.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { shortcutFor } from './shortcuts.ts'

/** Whether a dialog or a menu is open, where the person has to decide first. */
export const isAnswerAwaited = (): boolean =>
  document.querySelector(':is([data-modal], [role="menu"])[data-open]') !== null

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
