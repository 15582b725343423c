import { dequal } from 'dequal/lite'
import { type Dispatch, type SetStateAction, useEffect, useEffectEvent, useRef, useState } from 'react'
import { isObject } from '#shared/checks.ts'

/** Values by name, as a Map has them. */
export interface KeptValues {
  get(name: string): unknown
  set(name: string, value: unknown): void
  delete(name: string): void
}

const keptBy = new WeakMap<object, Map<string, unknown>>()
const lasting = new WeakMap<object, KeptValues>()

/** What is kept for as long as `owner` is there, by name. */
export const keptValuesOf = (owner: object): Map<string, unknown> =>
  keptBy.getOrInsertComputed(owner, () => new Map<string, unknown>())

/**
 * What the person writes in forms with this `owner` outlives the window in `values`. So it has to be plain data without
 * secrets, and gets another name when a later build gives it another shape.
 */
export const keepBeyondWindow = (owner: object, values: KeptValues): void => void lasting.set(owner, values)

/** Those values, or where nothing outlives the window, the ones that live as long as `owner`. */
export const lastingValuesOf = (owner: object): KeptValues => lasting.get(owner) ?? keptValuesOf(owner)

/** Those of `all` whose names begin with `prefix`. Without `all` nothing is kept. */
export const keptUnder = (prefix: string, all: () => KeptValues | null | undefined): KeptValues => ({
  get: (name) => all()?.get(prefix + name),
  set: (name, value) => all()?.set(prefix + name, value),
  delete: (name) => all()?.delete(prefix + name),
})

/** An older build may have kept something else under the same name. */
const isLike = (value: unknown, first: unknown): boolean =>
  isObject(first)
    ? isObject(value) && Object.entries(first).every(([name, member]) => isLike(value[name], member))
    : first === null || (typeof value === typeof first && Array.isArray(value) === Array.isArray(first))

interface Kept<Value> {
  readonly value: Value
  /** Of the component that shows it now, or did last. */
  readonly setValue: Dispatch<SetStateAction<Value>>
}

/**
 * State that outlives its component, for as long as `owner` is there, or longer (`keepBeyondWindow`): what the person has
 * begun is as they left it when they come back. Without an owner it is ordinary state. `forget` begins anew, also after
 * the component has gone.
 */
export function useKeptState<Value>(owner: object | undefined, name: string, start: () => Value) {
  const all = owner && (keptValuesOf(owner) as Map<string, Kept<Value>>)
  const beyond = owner && lasting.get(owner)
  const [value, setValue] = useState(() => {
    const [kept, first] = [all?.get(name), start()]
    // Where nothing was begun, what could not be read before may be there by now.
    if (kept && !(beyond && dequal(kept.value, first))) return kept.value
    const left = beyond?.get(name)
    return left !== undefined && isLike(left, first) ? (left as Value) : first
  })
  const latest = useRef(value)
  const keep = useEffectEvent(() => {
    if (!beyond) return
    if (dequal(value, start())) beyond.delete(name)
    else beyond.set(name, value)
  })
  useEffect(() => {
    latest.current = value
    all?.set(name, { value, setValue })
    keep()
  }, [all, name, value])
  const forget = () => {
    setValue(start)
    const kept = all?.get(name)
    // Whoever came back meanwhile and wrote on keeps that.
    if (!kept || kept.value !== latest.current) return
    kept.setValue(start)
    all?.delete(name)
    beyond?.delete(name)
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
