/** One entry for each id, in order of first appearance, holding the latest record. */
export function mergeById<T extends { readonly id: string }>(...lists: readonly (readonly T[])[]): T[] {
  return [...new Map(lists.flat().map((item) => [item.id, item])).values()]
}
