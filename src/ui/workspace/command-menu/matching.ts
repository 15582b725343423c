import type { CommandGroup, CommandItem } from './commands.ts'

const termsOf = (query: string) => query.toLocaleLowerCase().split(/\s+/).filter(Boolean)

/** How well the item fits, 0 best; null when it does not. */
export function scoreCommand(query: string, { label, keywords = [] }: CommandItem): number | null {
  const terms = termsOf(query)
  const [first] = terms
  if (first === undefined) return 0
  const name = label.toLocaleLowerCase()
  const haystack = [name, ...keywords.map((keyword) => keyword.toLocaleLowerCase())].join(' ')
  if (!terms.every((term) => haystack.includes(term))) return null
  if (name.startsWith(first)) return 0
  const words = haystack.match(/[\p{L}\p{N}]+/gu) ?? []
  return words.some((word) => word.startsWith(first)) ? 1 : 2
}

/** The best items of each group first. The groups keep their places, so that the eye finds them again. */
export function filterCommandGroups(groups: readonly CommandGroup[], query: string): CommandGroup[] {
  return groups
    .map((group) => {
      const scored = group.items.map((item) => ({ item, score: scoreCommand(query, item) }))
      const fitting = scored.filter((entry): entry is { item: CommandItem; score: number } => entry.score !== null)
      return { ...group, items: fitting.toSorted((a, b) => a.score - b.score).map(({ item }) => item) }
    })
    .filter(({ items }) => items.length > 0)
}

/** The first items of all groups together. */
export function firstItems(groups: readonly CommandGroup[], count: number): CommandGroup[] {
  let room = count
  return groups.flatMap((group) => {
    const items = group.items.slice(0, room)
    room -= items.length
    return items.length > 0 ? [{ ...group, items }] : []
  })
}
