/** Why an operation failed, so that the page can tell a refusal from a failure that is worth another try. */
export type FailureKind = 'refused' | 'network' | 'timeout' | 'aborted'

export interface BridgeFailure extends Error {
  readonly kind: FailureKind
}

/** What a failure says of itself. One that says nothing is a refusal. */
export function failureKind(error: unknown): FailureKind {
  if (isBridgeFailure(error)) return error.kind
  const name = error instanceof Error ? error.name : ''
  if (name === 'TimeoutError') return 'timeout'
  return name === 'AbortError' ? 'aborted' : 'refused'
}

export function isBridgeFailure(error: unknown): error is BridgeFailure {
  return error instanceof Error && typeof (error as Partial<BridgeFailure>).kind === 'string'
}

/** The request may not have arrived, or its answer was lost: trying again may help. */
export function isNetworkFailure(error: unknown): boolean {
  return isBridgeFailure(error) && (error.kind === 'network' || error.kind === 'timeout')
}
