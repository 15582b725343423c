/** The chosen ids in the order of the offered ones, or null when one is unknown or chosen twice. */
export function chosenInOrder(chosen: unknown, offered: readonly string[]): string[] | null {
  if (!Array.isArray(chosen)) return null
  const choices = new Set<unknown>(chosen)
  const inOrder = offered.filter((id) => choices.has(id))
  return inOrder.length === chosen.length ? inOrder : null
}
