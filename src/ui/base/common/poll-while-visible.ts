import { isPageSeen } from './page-attention.ts'

const isPageHidden = () => !isPageSeen()

/**
 * Runs the task at once and again after every delay, one round at a time, while the page can be seen.
 * Failures are left to the next round. Returns the function that stops it.
 */
export function pollWhileVisible(
  task: (signal: AbortSignal) => Promise<unknown>,
  delay: number | (() => number),
  isHidden: () => boolean = isPageHidden,
): () => void {
  const run = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined

  async function round(): Promise<void> {
    try {
      if (!isHidden()) await task(run.signal)
    } catch {
      // The next round tries again.
    }
    if (run.signal.aborted) return
    timer = setTimeout(() => void round(), typeof delay === 'function' ? delay() : delay)
  }

  void round()
  return () => {
    run.abort()
    clearTimeout(timer)
  }
}
