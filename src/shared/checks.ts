/** The vocabulary of value checks for every record from outside. They never throw and never change the value. */

export type JsonObject = Record<string, unknown>

export function isObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

const encoder = new TextEncoder()

export function utf8Length(text: string): number {
  return encoder.encode(text).length
}

/** A UTF-16 unit takes one to three bytes, so most texts need no encoding. */
export function hasAtMostBytes(text: string, limit: number): boolean {
  return text.length * 3 <= limit || (text.length <= limit && utf8Length(text) <= limit)
}

/** Size in UTF-8 of the compact JSON of a plain value. */
export function jsonBytes(value: unknown): number {
  return utf8Length(JSON.stringify(value) ?? '')
}

export function isBlank(text: string): boolean {
  return text.trim() === ''
}

function hasAtMostCodePoints(text: string, limit: number): boolean {
  if (text.length <= limit) return true
  if (text.length > limit * 2) return false
  let count = 0
  for (const _ of text) if (++count > limit) return false
  return true
}

/** Possibly empty, at most `limit` code points. */
export function isAnyText(value: unknown, limit = Infinity): value is string {
  return typeof value === 'string' && hasAtMostCodePoints(value, limit)
}

export function isText(value: unknown, limit = Infinity): value is string {
  return isAnyText(value, limit) && !isBlank(value)
}

/** Not blank, measured in bytes. */
export function isIdText(value: unknown, maxBytes = 256): value is string {
  return typeof value === 'string' && !isBlank(value) && hasAtMostBytes(value, maxBytes)
}

export function isCount(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 0
}

export function isSafeCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0
}

export function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value)
}

export function isNonNegativeNumber(value: unknown): value is number {
  return isFiniteNumber(value) && value >= 0
}

export function isMonth(value: unknown): value is string {
  return typeof value === 'string' && /^\d{4}-(0[1-9]|1[0-2])$/.test(value)
}

export function isCalendarDate(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(value)) return false
  // Parsing rolls 30 February over into March, so the text must survive the way back.
  const time = Date.parse(`${value}T00:00:00Z`)
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(value)
}

const timestampPattern =
  /^\d{4}-\d{2}-\d{2}T(?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d(?:\.\d{1,9})?(?:[Zz]|[+-](?:[01]\d|2[0-3]):[0-5]\d)$/

export function isTimestamp(value: unknown): value is string {
  return typeof value === 'string' && timestampPattern.test(value) && isCalendarDate(value.slice(0, 10))
}

function hasPlainHost(text: string): boolean {
  const url = URL.parse(text)
  return url !== null && url.host !== '' && url.username === '' && url.password === ''
}

export function isHttpsUrl(value: unknown): value is string {
  return typeof value === 'string' && value.length <= 2048 && value.startsWith('https://') && hasPlainHost(value)
}

export function isWebUrl(value: unknown, limit = 2048): value is string {
  return (
    typeof value === 'string' && value.length <= limit && /^https?:\/\/[^\s\\]+$/i.test(value) && hasPlainHost(value)
  )
}

export function isIdentifier(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z0-9_.-]{1,64}$/.test(value)
}

export function isSlug(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(value)
}

export const cardTones = ['neutral', 'good', 'warn', 'bad', 'info'] as const
export type Tone = (typeof cardTones)[number]

export function isTone(value: unknown): value is Tone {
  return isOneOf(cardTones, value)
}

export function isOneOf<T extends string>(texts: readonly T[], value: unknown): value is T {
  return (texts as readonly unknown[]).includes(value)
}

export function hasOnlyMembers(value: object, members: readonly string[]): boolean {
  return Object.keys(value).every((member) => members.includes(member))
}

export function isBoundedList<T>(value: unknown, limit: number, isItem: (item: unknown) => item is T): value is T[] {
  return Array.isArray(value) && value.length <= limit && value.every((item) => isItem(item))
}

export interface Inference {
  text: string
  evidence: string
  tone?: Tone
}

const inferenceMembers = ['text', 'evidence', 'tone']

export function isInferenceList(value: unknown, form: 'closed' | 'open'): value is Inference[] {
  return isBoundedList(
    value,
    3,
    (item): item is Inference =>
      isObject(item) &&
      isText(item.text, 120) &&
      isText(item.evidence, 300) &&
      (!Object.hasOwn(item, 'tone') || isTone(item.tone)) &&
      (form === 'open' || hasOnlyMembers(item, inferenceMembers)),
  )
}

export type NumberFormat =
  | { kind: 'count' | 'percent' | 'bytes' }
  | { kind: 'currency'; code: string }
  | { kind: 'duration'; base: 'ms' | 's' }
  | { kind: 'custom'; suffix: string; one?: string }

export function isNumberFormat(value: unknown): value is NumberFormat {
  if (!isObject(value)) return false
  switch (value.kind) {
    case 'count':
    case 'percent':
    case 'bytes':
      return hasOnlyMembers(value, ['kind'])
    case 'currency':
      return hasOnlyMembers(value, ['kind', 'code']) && typeof value.code === 'string' && /^[A-Z]{3}$/.test(value.code)
    case 'duration':
      return hasOnlyMembers(value, ['kind', 'base']) && (value.base === 'ms' || value.base === 's')
    case 'custom':
      return (
        hasOnlyMembers(value, ['kind', 'suffix', 'one']) &&
        isText(value.suffix, 20) &&
        (!Object.hasOwn(value, 'one') || isText(value.one, 20))
      )
    default:
      return false
  }
}

export function sameNumberFormat(first: NumberFormat, second: NumberFormat): boolean {
  const a: JsonObject = { ...first }
  const b: JsonObject = { ...second }
  return ['kind', 'code', 'base', 'suffix', 'one'].every((member) => a[member] === b[member])
}
