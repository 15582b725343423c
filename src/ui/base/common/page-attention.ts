import { lazily } from '#shared/lazily.ts'
import { pageBridge } from './page-bridge.ts'

/** Whether anybody can see the page move. A minimised window may go on calling its page visible, so the core tells. */
const attention = lazily(() => {
  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
  const listeners = new Set<() => void>()
  const state = { listeners, isWindowVisible: true, isMotionReduced: reducedMotion.matches }
  const tell = () => {
    for (const listener of [...listeners]) listener()
  }
  document.addEventListener('visibilitychange', tell)
  reducedMotion.addEventListener('change', ({ matches }) => {
    state.isMotionReduced = matches
    tell()
  })
  pageBridge.onWindowVisibility?.((isVisible) => {
    state.isWindowVisible = isVisible
    tell()
  })
  return state
})

/** Kept, and not asked for: Chromium tells of no change that somebody has already seen by asking. */
export const prefersReducedMotion = () => attention().isMotionReduced
export const isPageSeen = () => attention().isWindowVisible && document.visibilityState !== 'hidden'

/** Also when the wish for reduced motion changes. */
export function onAttentionChange(listener: () => void): () => void {
  const { listeners } = attention()
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
