import type { FailureKind } from '#bridge/wire.ts'

/** A failure with a sentence of its own, which holds over what its kind says. */
export class SpokenFailure extends Error {
  readonly kind: FailureKind

  constructor(message: string, kind: FailureKind, options?: ErrorOptions) {
    super(message, options)
    this.kind = kind
  }
}
