/** Makes the value when it is first asked for, so that nobody pays for it who does not need it. */
export function lazily<Value extends object>(make: () => Value): () => Value {
  let value: Value | undefined
  return () => (value ??= make())
}
