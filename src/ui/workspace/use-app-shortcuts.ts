import { useEffect, useEffectEvent } from 'react'
import type { AppShortcut } from '#bridge/records.ts'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { shortcutFor } from './shortcuts.ts'

/** Whether a dialog or a menu is open, where the person has to decide first. */
export const isAnswerAwaited = (): boolean =>
  document.querySelector(':is([data-modal], [role="menu"])[data-open]') !== null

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
    return () => end.abort()
  }, [])
}
