import { isFiniteNumber, isObject, type JsonObject } from './checks.ts'

/**
 * Readers take a value from outside apart: each gives what it was made for, or undefined for what cannot be used. They
 * never throw, and never change the value. They are written by hand because the first frame waits for them.
 */
export type Reader<T> = (value: unknown) => T | undefined

export const readWhen =
  <T>(isValid: (value: unknown) => value is T): Reader<T> =>
  (value) =>
    isValid(value) ? value : undefined

export const text: Reader<string> = (value) => (typeof value === 'string' ? value : undefined)
export const filledText: Reader<string> = (value) => text(value) || undefined
export const number = readWhen(isFiniteNumber)
export const flag: Reader<boolean> = (value) => (typeof value === 'boolean' ? value : undefined)
export const object: Reader<JsonObject> = readWhen(isObject)
/** For members that are only compared or passed on. */
export const anything: Reader<unknown> = (value) => value ?? null

/** The value of a JSON text; null for any other text. */
export function parseJson(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return null
  }
}

/** For optional members that somebody else checks. */
export const present: Reader<NonNullable<unknown>> = (value) => value ?? undefined

/** For members whose null means something of its own. */
export const nullOr =
  <T>(read: Reader<T>): Reader<T | null> =>
  (value) =>
    value === null ? null : read(value)

export const oneOf =
  <const T extends string>(...texts: readonly T[]): Reader<T> =>
  (value) =>
    texts.find((one) => one === value)

export const either =
  <A, B>(first: Reader<A>, second: Reader<B>): Reader<A | B> =>
  (value) =>
    first(value) ?? second(value)

/** What is missing or cannot be read gives the fallback. */
export const or =
  <T, F>(read: Reader<T>, fallback: F) =>
  (value: unknown): T | F =>
    read(value) ?? fallback

export const orNull = <T>(read: Reader<T>) => or(read, null)
export const orFalse = or(flag, false)

/** For what is only handed back, such as the version that a change builds on. */
export const textOrNumber: Reader<string | number> = either<string, number>(text, number)

/** Leaves out the items that cannot be read. */
export const listOf =
  <T>(read: Reader<T>): Reader<readonly T[]> =>
  (value) =>
    Array.isArray(value) ? value.map((item) => read(item)).filter((item) => item !== undefined) : undefined

/** For lists without which the record around them still says enough. */
export const orEmpty = <T>(read: Reader<T>) => or(listOf(read), [] as readonly T[])

/** The names that a type spells out, without its index signature. */
type NamesOf<T> = keyof { [Name in keyof T as string extends Name ? never : Name]: true } & keyof T
type OptionalNames<T> = { [Name in NamesOf<T>]: object extends Pick<T, Name> ? Name : never }[NamesOf<T>]

export type RequiredMembers<T> = { readonly [Name in Exclude<NamesOf<T>, OptionalNames<T>>]: Reader<T[Name]> }
export type OptionalMembers<T> = { readonly [Name in OptionalNames<T>]: Reader<NonNullable<T[Name]>> }

/**
 * A record is refused without one of its `required` members. An `optional` one that is null or cannot be read counts as
 * absent. Members that nobody named stay as they came.
 */
export function recordOf<T extends object>(required: RequiredMembers<T>, optional: OptionalMembers<T>): Reader<T> {
  const needed = Object.entries<Reader<unknown>>(required)
  const others = Object.entries<Reader<unknown>>(optional)
  return (value) => {
    if (!isObject(value)) return undefined
    const record = { ...value }
    for (const [name, read] of needed) {
      const member = read(value[name])
      if (member === undefined) return undefined
      record[name] = member
    }
    for (const [name, read] of others) {
      if (!Object.hasOwn(value, name)) continue
      const member = value[name] === null ? undefined : read(value[name])
      if (member === undefined) delete record[name]
      else record[name] = member
    }
    return record as T
  }
}
