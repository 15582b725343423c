import type { AgentComputerController } from './snapshot.ts'

const signs = ['pointerdown', 'pointermove', 'keydown', 'wheel'] as const

/** Tells the controller that the person is still there. Returns the function that ends it. */
export function trackComputerActivity({ activity }: AgentComputerController, target: EventTarget): () => void {
  const listening = new AbortController()
  const options = { capture: true, passive: true, signal: listening.signal }
  for (const sign of signs) target.addEventListener(sign, activity, options)
  return () => listening.abort()
}
