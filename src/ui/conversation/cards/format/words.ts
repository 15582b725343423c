import { formatCount } from './numbers.ts'

export interface Noun {
  one: string
  many: string
}

/** "1 file", "1,204 files" */
export function countWithNoun(count: number, one: string, many = `${one}s`): string {
  return `${formatCount(count)} ${count === 1 ? one : many}`
}

/** Fills "{n}" and "{noun}" of a wording that an agent chose. Without a count, both speak of the many. */
export function fillCountTemplate(template: string, count: number | undefined, { one, many }: Noun): string {
  if (!count) return template.replaceAll('{n} {noun}', '{n}').replaceAll(/\{n\}|\{noun\}/g, () => many)
  return template.replaceAll('{n}', () => formatCount(count)).replaceAll('{noun}', () => (count === 1 ? one : many))
}

/** "a, b and c"; beyond the limit "a, b and 3 more". */
export function joinWithAnd(items: readonly string[], limit = 4): string {
  if (items.length <= 1) return items[0] ?? ''
  if (items.length > limit) return `${items.slice(0, limit).join(', ')} and ${items.length - limit} more`
  return `${items.slice(0, -1).join(', ')} and ${items.at(-1)}`
}

/** Takes the end off a sentence that goes on in another. */
export const withoutEnd = (text: string): string => text.replace(/[.!\s]+$/, '')

/** Closes a sentence that somebody else wrote. */
export function withFullStop(text: string): string {
  const trimmed = text.trimEnd()
  return /[.!?:…]$/.test(trimmed) ? trimmed : `${trimmed}.`
}
