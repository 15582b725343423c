import { requestIdPattern } from '#shared/id-patterns.ts'

export interface RequestRegistry {
  run<T>(senderId: string, requestId: string, operation: (signal: AbortSignal) => Promise<T>): Promise<T>
  cancel(senderId: string, requestId: string): void
  /** Cancels everything that this sender has running. */
  forget(senderId: string): void
}

function assertRequestId(requestId: unknown): void {
  if (typeof requestId !== 'string' || !requestIdPattern.test(requestId)) throw new Error('Invalid request identity')
}

/** The running requests of each page, so that the page can cancel them by their ids. */
export function createRequestRegistry(): RequestRegistry {
  const senders = new Map<string, Map<string, AbortController>>()
  return {
    async run(senderId, requestId, operation) {
      assertRequestId(requestId)
      const running = senders.get(senderId) ?? new Map<string, AbortController>()
      if (running.has(requestId)) throw new Error('Request identity already in use')
      const controller = new AbortController()
      running.set(requestId, controller)
      senders.set(senderId, running)
      try {
        return await operation(controller.signal)
      } finally {
        running.delete(requestId)
        if (running.size === 0 && senders.get(senderId) === running) senders.delete(senderId)
      }
    },
    cancel(senderId, requestId) {
      assertRequestId(requestId)
      senders.get(senderId)?.get(requestId)?.abort()
    },
    forget(senderId) {
      const running = senders.get(senderId)
      senders.delete(senderId)
      for (const controller of running?.values() ?? []) controller.abort()
    },
  }
}
