import { lazily } from '#shared/lazily.ts'
import { pageBridge } from './page-bridge.ts'

/** Whether anybody can see the page move. A minimised window may go on calling its page visible, so the core tells. */
const attention = lazily(() => {
  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
  const listeners = new Set<() => void>()
  const state = { reducedMotion, listeners, isWindowVisible: true }
  const tell = () => {
    for (const listener of [...listeners]) listener()
  }
  document.addEventListener('visibilitychange', tell)
  reducedMotion.addEventListener('change', tell)
  pageBridge.onWindowVisibility?.((isVisible) => {
    state.isWindowVisible = isVisible
    tell()
  })
  return state
})

export const prefersReducedMotion = () => attention().reducedMotion.matches
export const isPageSeen = () => attention().isWindowVisible && document.visibilityState !== 'hidden'

/** Also when the wish for reduced motion changes. */
export function onAttentionChange(listener: () => void): () => void {
  const { listeners } = attention()
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
