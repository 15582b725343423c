import { lazily } from './lazily.ts'

const segmenter = lazily(() => new Intl.Segmenter(undefined, { granularity: 'grapheme' }))

/** Letters that never join with the next one. Making a segmenter takes longer than a whole screen. */
const apart = /^[\t\n -\u02ff]*$/

/** The first characters as a reader counts them: an emoji of several parts is one. */
export function firstGraphemes(text: string, count: number): string {
  if (apart.test(text.slice(0, count + 1))) return text.slice(0, count)
  let end = 0
  for (const { segment } of segmenter().segment(text)) {
    end += segment.length
    if (--count <= 0) break
  }
  return text.slice(0, end)
}
