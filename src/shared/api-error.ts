import { isObject } from './checks.ts'

export type FieldErrors = Record<string, string[]>

/** A failed answer of the service, with a message that a screen can show as it is. */
export class TavApiError extends Error {
  override readonly name = 'TavApiError'
  readonly status: number
  readonly errors: FieldErrors | null
  readonly body: object | null

  constructor(message: string, details: { status: number; errors?: FieldErrors | null; body?: object | null }) {
    super(message)
    this.status = details.status
    this.errors = details.errors ?? null
    this.body = details.body ?? null
  }
}

/** The service will not deliver a message that the person sent. */
export class BrannekDeliveryStopped extends Error {
  override readonly name = 'BrannekDeliveryStopped'
  readonly code: string | undefined

  constructor(message: string, code?: string) {
    super(message)
    this.code = code
  }
}

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item): item is string => typeof item === 'string') : []

export function normalizeFieldErrors(value: unknown): FieldErrors | null {
  if (!isObject(value)) return null
  const kept = Object.entries(value)
    .map(([field, messages]) => [field, textsOf(messages)] as const)
    .filter(([, messages]) => messages.length > 0)
  return kept.length > 0 ? Object.fromEntries(kept) : null
}

export interface AnswerHead {
  readonly status: number
  readonly statusText?: string
}

export function toApiError(errorBody: unknown, answer: AnswerHead): TavApiError {
  const body = typeof errorBody === 'object' ? errorBody : null
  const members = isObject(body) ? body : {}
  const errors = normalizeFieldErrors(members.errors ?? members.field_errors)
  const fieldMessages = errors ? Object.values(errors).flat() : []
  const fallback = answer.statusText || `Request failed (${answer.status})`
  const head = typeof members.error === 'string' ? members.error : (fieldMessages[0] ?? fallback)
  const tail = members.error ? textsOf(members.details) : fieldMessages.slice(1)
  const message = tail.length > 0 ? `${head}: ${tail.join(', ')}` : head
  return new TavApiError(message, { status: answer.status, errors, body })
}

/** The outcome of one typed call: `data` after a success, else the parsed error body. */
export interface ApiResult<T> {
  readonly data?: T
  readonly error?: unknown
  readonly response: AnswerHead
}

const isSuccess = ({ status }: AnswerHead): boolean => status >= 200 && status <= 299

export function unwrapApiResult<T>(result: ApiResult<T>): T {
  assertApiOk(result)
  return result.data as T
}

export function assertApiOk(result: ApiResult<unknown>): void {
  if (!isSuccess(result.response)) throw toApiError(result.error ?? null, result.response)
}

export function isApiStatus(error: unknown, status: number): error is TavApiError {
  return error instanceof TavApiError && error.status === status
}

export function isConflict(error: unknown): error is TavApiError {
  return isApiStatus(error, 409)
}

/** The service has decided against it. After any other failure of a change, only reading tells whether it was made. */
export function isRefusal(error: unknown): error is TavApiError {
  return error instanceof TavApiError && error.status >= 400 && error.status < 500 && error.status !== 408
}

export function isAccessLost(error: unknown): error is TavApiError {
  return error instanceof TavApiError && [401, 403, 404, 410].includes(error.status)
}

/** The text member `code` of a failed answer's body. */
export function apiErrorCode(error: unknown): string | undefined {
  if (!(error instanceof TavApiError) || !isObject(error.body)) return undefined
  return typeof error.body.code === 'string' ? error.body.code : undefined
}

export function serviceUnavailableCode(error: unknown): string | undefined {
  return isApiStatus(error, 503) ? apiErrorCode(error) : undefined
}

/** What a person reads when an operation failed: the error's own sentence, else the given one. */
export function errorText(error: unknown, fallback: string): string {
  return error instanceof Error && error.message ? error.message : fallback
}
