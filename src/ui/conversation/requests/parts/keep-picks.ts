import { dequal } from 'dequal/lite'
import type { InteractionEntry } from '../store/types.ts'

/** What the person picked in the last answer that was given here. It may not have arrived. */
export function lastPicks({ answer }: InteractionEntry): readonly string[] | undefined {
  return answer?.confirmed ? (answer.choices ?? answer.selected_skills) : undefined
}

/** The picks that are on their way: none when the person has declined. */
export function sentPicks(entry: InteractionEntry): readonly string[] | undefined {
  if (!entry.pending && !entry.uncertain) return undefined
  return entry.answer?.confirmed === false ? [] : lastPicks(entry)
}

/** The picks that still mean what they meant when the person made them. */
export function keepPicks<Option extends object>(
  picks: readonly string[],
  before: readonly Option[],
  after: readonly Option[],
  idOf: (option: Option) => string,
): string[] {
  const find = (options: readonly Option[], id: string) => options.find((option) => idOf(option) === id)
  return picks.filter((id) => {
    const option = find(after, id)
    return option !== undefined && dequal(option, find(before, id))
  })
}

/** The picks in the order in which they are offered. */
export function inOrder(picks: readonly string[], offered: readonly string[]): string[] {
  return offered.filter((id) => picks.includes(id))
}
