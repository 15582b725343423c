import { isRefusal, TavApiError } from '#shared/api-error.ts'

/** No answer came, and what was to be changed could not be read either. */
export class UnknownOutcome extends Error {
  constructor(cause: unknown) {
    super('No answer came, so nobody knows yet whether this counts. Try again: it counts only once.', { cause })
  }
}

/**
 * Answers what waits for somebody. Without the service's confirmation, that is read again. When it waits no longer,
 * `isConfirmed` is false: somebody else may have been faster, and may have decided otherwise.
 */
export async function sendOrRead<T>(
  send: () => Promise<T>,
  read: () => Promise<T>,
  isWaiting: (now: T) => boolean,
): Promise<{ readonly now: T; readonly isConfirmed: boolean }> {
  try {
    return { now: await send(), isConfirmed: true }
  } catch (error) {
    let now: T
    try {
      now = await read()
    } catch {
      throw isRefusal(error) ? error : new UnknownOutcome(error)
    }
    // What a cut line says of itself helps nobody: without a message, the caller's own sentence is shown.
    if (isWaiting(now)) throw error instanceof TavApiError ? error : new Error('', { cause: error })
    return { now, isConfirmed: false }
  }
}
