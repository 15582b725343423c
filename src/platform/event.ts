import type { Subscribe } from './contract.ts'

export interface Event<Payload> {
  readonly subscribe: Subscribe<Payload>
  raise(payload: Payload): void
}

export function createEvent<Payload = void>(): Event<Payload> {
  const listeners = new Set<{ listener: (payload: Payload) => void }>()
  return {
    subscribe(listener) {
      const entry = { listener }
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
    raise(payload) {
      for (const { listener } of [...listeners]) listener(payload)
    },
  }
}
