import * as z from 'zod'
import {
  cardTones,
  type Inference,
  isAnyText,
  isCount,
  isFiniteNumber,
  isHttpsUrl,
  isIdentifier,
  isIdText,
  isInferenceList,
  isNonNegativeNumber,
  isNumberFormat,
  isSafeCount,
  isSlug,
  isText,
  isTimestamp,
  type NumberFormat,
} from './checks.ts'

// The page's content policy forbids generated code, and even trying it would be reported.
z.config({ jitless: true })

export { z }

/*
 * The record checks as leaves of a schema. They are custom schemas and not refinements, because only a failed custom
 * schema keeps the rules of the object around it from running on a value of the wrong shape.
 */
export const text = (maxCodePoints?: number) => z.custom<string>((value) => isText(value, maxCodePoints))
export const anyText = (maxCodePoints?: number) => z.custom<string>((value) => isAnyText(value, maxCodePoints))
export const idText = (maxBytes?: number) => z.custom<string>((value) => isIdText(value, maxBytes))
export const matching = (pattern: RegExp) =>
  z.custom<string>((value) => typeof value === 'string' && pattern.test(value))
export const identifier = z.custom<string>(isIdentifier)
export const slug = (maxLength: number) => z.custom<string>((value) => isSlug(value) && value.length <= maxLength)

export const count = z.custom<number>(isCount)
export const safeCount = z.custom<number>(isSafeCount)
export const finiteNumber = z.custom<number>(isFiniteNumber)
export const nonNegativeNumber = z.custom<number>(isNonNegativeNumber)
export const integerBetween = (least: number, most: number) =>
  z.custom<number>((value) => Number.isInteger(value) && (value as number) >= least && (value as number) <= most)

export const timestamp = z.custom<string>(isTimestamp)
export const httpsUrl = z.custom<string>(isHttpsUrl)

export const tone = z.enum(cardTones)
export const numberFormat = z.custom<NumberFormat>(isNumberFormat)
export const inferenceList = z.custom<Inference[]>((value) => isInferenceList(value, 'closed'))
export const openInferenceList = z.custom<Inference[]>((value) => isInferenceList(value, 'open'))

/** The received value itself when the schema accepts it. Parsing alone would give a copy. */
export function acceptedBy<T>(schema: z.ZodType<T>, value: unknown): T | null {
  return schema.safeParse(value).success ? (value as T) : null
}

/** The value rebuilt with only the members that the schema names. */
export function rebuiltBy<T>(schema: z.ZodType<T>, value: unknown): T | null {
  return schema.safeParse(value).data ?? null
}

export function areDistinct(values: readonly unknown[]): boolean {
  return new Set(values).size === values.length
}
