/** Calls back whenever the application may stop hearing of keys. Returns the function that ends it. */
export function watchFocusLoss(onLoss: () => void): () => void {
  const listening = new AbortController()
  const { signal } = listening
  window.addEventListener('blur', onLoss, { signal })
  window.addEventListener('pagehide', onLoss, { signal })
  document.addEventListener('visibilitychange', () => document.hidden && onLoss(), { signal })
  document.addEventListener('fullscreenchange', onLoss, { signal })
  return () => listening.abort()
}
