/** What the host does not do, in one sentence for the person. Any other error is a fault of ours. */
export class Refusal extends Error {
  override readonly name = 'Refusal'
}

/** The value, or a refusal in its place. */
export function required<T>(value: T | null | undefined, refusal: string): T {
  if (value === null || value === undefined) throw new Refusal(refusal)
  return value
}
