import { type Dispatch, type SetStateAction, useEffect, useRef, useState } from 'react'
import { isObject } from '#shared/checks.ts'

const keptBy = new WeakMap<object, Map<string, unknown>>()

/** What is kept for as long as `owner` is there, by name. */
export function keptValuesOf(owner: object): Map<string, unknown> {
  const kept = keptBy.get(owner) ?? new Map<string, unknown>()
  keptBy.set(owner, kept)
  return kept
}

interface Kept<Value> {
  readonly value: Value
  /** Of the component that shows it now, or did last. */
  readonly setValue: Dispatch<SetStateAction<Value>>
}

/**
 * State that outlives its component, for as long as `owner` is there: what the person has begun is as they left it when
 * they come back. Without an owner it is ordinary state. `forget` begins anew, also after the component has gone.
 */
export function useKeptState<Value>(owner: object | undefined, name: string, start: () => Value) {
  const all = owner && (keptValuesOf(owner) as Map<string, Kept<Value>>)
  const [value, setValue] = useState(() => {
    const kept = all?.get(name)
    return kept ? kept.value : start()
  })
  const latest = useRef(value)
  useEffect(() => {
    latest.current = value
    all?.set(name, { value, setValue })
  }, [all, name, value])
  const forget = () => {
    setValue(start)
    const kept = all?.get(name)
    // Whoever came back meanwhile and wrote on keeps that.
    if (!kept || kept.value !== latest.current) return
    kept.setValue(start)
    all?.delete(name)
  }
  return [value, setValue, forget] as const
}

interface Begun<Draft> {
  readonly first: Draft
  readonly draft: Draft
  readonly revision: number | undefined
}

/** The next first values with what was changed since the ones before. */
function carryOver<Values extends object>(first: Values, draft: Values, next: Values): Values {
  const fields = Object.entries(next).map(([name, value]: [string, unknown]) => {
    const [before, now] = [first[name as keyof Values], draft[name as keyof Values]]
    if (isObject(before) && isObject(now) && isObject(value)) return [name, carryOver(before, now, value)]
    return [name, now === before ? value : now]
  })
  return Object.fromEntries(fields) as Values
}

/**
 * The same for the fields of a form: what somebody writes stays until they save or cancel it, which has to `forget` it.
 * With another `revision` of what they edit, the fields that they have not changed start anew.
 */
export function useKeptDraft<Draft extends object>(
  owner: object | undefined,
  name: string,
  start: () => Draft,
  revision?: number,
) {
  const [begun, setBegun, forget] = useKeptState<Begun<Draft>>(owner, name, () => {
    const first = start()
    return { first, draft: first, revision }
  })
  if (begun.revision !== revision) {
    const first = start()
    setBegun({ first, draft: carryOver(begun.first, begun.draft, first), revision })
  }
  const change = (next: Partial<Draft>) => setBegun((known) => ({ ...known, draft: { ...known.draft, ...next } }))
  return { draft: begun.draft, change, forget }
}
