/** For tests: a copy of a record with the member at a dotted path set, or removed when no value is given. */
export function changedCopy<T>(record: T, path: string, value?: unknown): T {
  const copy = structuredClone(record)
  const members = path.split('.')
  const last = members.pop()!
  const holder = members.reduce(
    (held, member) => held[member] as Record<string, unknown>,
    copy as Record<string, unknown>,
  )
  if (value === undefined) delete holder[last]
  else holder[last] = value
  return copy
}
