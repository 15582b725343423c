import { isNetworkFailure } from '#bridge/wire.ts'
import type { SendRequest } from '#shared/service-call.ts'
import type { RequestBridge } from './bridge-transport.ts'

/** Tells when requests get through again after some did not, so that nobody has to wait out a long pause. */
export interface Line {
  /** Runs the listener each time the line is back. Returns what ends that. */
  onBack(listener: () => void): () => void
}

interface WatchedLine extends Line {
  watch(send: SendRequest): SendRequest
}

function createLine(): WatchedLine {
  const listeners = new Set<() => void>()
  let isDown = false
  const isBack = () => {
    isDown = false
    for (const listener of [...listeners]) listener()
  }
  return {
    onBack(listener) {
      if (listeners.size === 0) globalThis.addEventListener?.('online', isBack)
      listeners.add(listener)
      return () => {
        listeners.delete(listener)
        if (listeners.size === 0) globalThis.removeEventListener?.('online', isBack)
      }
    },
    watch: (send) => async (request) => {
      try {
        const answer = await send(request)
        // A service that struggles is not one to hurry back to.
        if (isDown && answer.status < 500) isBack()
        return answer
      } catch (error) {
        if (isNetworkFailure(error)) isDown = true
        throw error
      }
    },
  }
}

const lines = new WeakMap<object, WatchedLine>()

/** Clients of the same bridge share a line, also when each holds the bridge in an object of its own. */
export function lineOf({ request }: RequestBridge): WatchedLine {
  const known = lines.get(request)
  if (known) return known
  const line = createLine()
  lines.set(request, line)
  return line
}
