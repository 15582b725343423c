import { pageBridge } from '../common/page-bridge.ts'

/** Whether anybody can see the page move. A minimised window may go on calling its page visible, so the core tells. */

const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
let isWindowVisible = true
const listeners = new Set<() => void>()

function tell() {
  for (const listener of [...listeners]) listener()
}

document.addEventListener('visibilitychange', tell)
reducedMotion.addEventListener('change', tell)
pageBridge.onWindowVisibility?.((isVisible) => {
  isWindowVisible = isVisible
  tell()
})

export const prefersReducedMotion = () => reducedMotion.matches
export const isPageSeen = () => isWindowVisible && document.visibilityState !== 'hidden'

export function onAttentionChange(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
