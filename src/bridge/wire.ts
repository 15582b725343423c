/** Why an operation failed, so that the page can tell a refusal from a failure that is worth another try. */
export type FailureKind = 'refused' | 'network' | 'timeout' | 'aborted'

export interface BridgeFailure extends Error {
  readonly kind: FailureKind
}

const networkCodes = /^(?:E(?:CONN|HOST|NET|PIPE|AI_)|UND_ERR_(?!ABORTED|INVALID))/

/** The kind of whatever an operation of the core threw. */
export function failureKind(error: unknown): FailureKind {
  if (!(error instanceof Error)) return 'refused'
  if (error.name === 'TimeoutError') return 'timeout'
  if (error.name === 'AbortError') return 'aborted'
  const codes = [error, error.cause].map((part) => (part as { code?: unknown } | undefined)?.code)
  if (codes.some((code) => typeof code === 'string' && /TIMEOUT|ETIMEDOUT/.test(code))) return 'timeout'
  const isFailedFetch = error.name === 'TypeError' && /fetch failed|terminated/.test(error.message)
  return isFailedFetch || codes.some((code) => typeof code === 'string' && networkCodes.test(code))
    ? 'network'
    : 'refused'
}

export function isBridgeFailure(error: unknown): error is BridgeFailure {
  return error instanceof Error && typeof (error as Partial<BridgeFailure>).kind === 'string'
}

/** The request may not have arrived, or its answer was lost: trying again may help. */
export function isNetworkFailure(error: unknown): boolean {
  return isBridgeFailure(error) && (error.kind === 'network' || error.kind === 'timeout')
}
