export interface Page<T> {
  readonly items: readonly T[]
  readonly next: string | null | undefined
}

/** Follows a service's cursors to the end. `name` says whose pages stood still when a cursor comes twice. */
export async function readAllPages<T>(
  name: string,
  read: (cursor: string | undefined) => Promise<Page<T>>,
): Promise<T[]> {
  const items: T[] = []
  const seen = new Set<string>()
  let cursor: string | undefined
  do {
    const page = await read(cursor)
    items.push(...page.items)
    cursor = page.next || undefined
    if (cursor !== undefined) {
      if (seen.has(cursor)) throw new Error(`${name} pagination did not advance`)
      seen.add(cursor)
    }
  } while (cursor !== undefined)
  return items
}
