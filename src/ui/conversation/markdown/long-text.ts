/** To draw more takes seconds, and would do so at each start. */
const mostAtOnce = 20_000
/** Of a long text: each is parsed by itself, so hundreds of short ones take longer than their letters. */
const mostParagraphs = 150
const longestLastLine = 1000

function endOfParagraphs(text: string): number {
  let end = 0
  for (let count = 0; count < mostParagraphs && end >= 0; count++) end = text.indexOf('\n\n', end + 2)
  return end < 0 ? text.length : end
}

/** What is drawn of a text before somebody asks for all of it. */
export function beginningOf(text: string): string {
  if (text.length <= mostAtOnce) return text
  const most = Math.min(mostAtOnce, endOfParagraphs(text))
  const lineEnd = text.lastIndexOf('\n', most)
  return text.slice(0, lineEnd > most - longestLastLine ? lineEnd : most).replace(/[\ud800-\udbff]$/, '')
}

/** Breaking a word into lines takes time with the square of its length, unless its letters have fixed distances. */
export const hasEndlessWord = (text: string): boolean => /\S{1000}/.test(text)
