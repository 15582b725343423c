/** What was typed, as words that may stand anywhere. */
export const searchWords = (text: string): string[] => text.toLowerCase().split(/\s+/).filter(Boolean)

/** Whether every word occurs in one of the texts. */
export function matchesWords(words: readonly string[], ...texts: readonly (string | undefined)[]): boolean {
  if (words.length === 0) return true
  const all = texts.join(' ').toLowerCase()
  return words.every((word) => all.includes(word))
}
