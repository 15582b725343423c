import { useEffect, useState } from 'react'

const keptBy = new WeakMap<object, Map<string, unknown>>()

/** What is kept for as long as `owner` is there, by name. */
export function keptValuesOf(owner: object): Map<string, unknown> {
  const kept = keptBy.get(owner) ?? new Map<string, unknown>()
  keptBy.set(owner, kept)
  return kept
}

/**
 * State that outlives its component, for as long as `owner` is there: what the person has begun is as they left it when
 * they come back. Without an owner it is ordinary state. `forget` begins anew, also after the component has gone.
 */
export function useKeptState<Value>(owner: object | undefined, name: string, start: () => Value) {
  const [value, setValue] = useState(() => {
    const kept = owner && keptBy.get(owner)
    return kept?.has(name) ? (kept.get(name) as Value) : start()
  })
  useEffect(() => {
    if (owner) keptValuesOf(owner).set(name, value)
  }, [owner, name, value])
  const forget = () => {
    setValue(start)
    if (owner) keptValuesOf(owner).delete(name)
  }
  return [value, setValue, forget] as const
}

/** The same for the fields of a form: what somebody writes stays until they save or cancel it, which has to `forget` it. */
export function useKeptDraft<Draft extends object>(owner: object | undefined, name: string, start: () => Draft) {
  const [draft, setDraft, forget] = useKeptState(owner, name, start)
  return { draft, change: (next: Partial<Draft>) => setDraft((known) => ({ ...known, ...next })), forget }
}
