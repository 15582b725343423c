/** To draw more takes seconds, and would do so at each start. */
const mostAtOnce = 20_000
const longestLastLine = 1000

/** What is drawn of a text before somebody asks for all of it. */
export function beginningOf(text: string): string {
  if (text.length <= mostAtOnce) return text
  const lineEnd = text.lastIndexOf('\n', mostAtOnce)
  return text.slice(0, lineEnd > mostAtOnce - longestLastLine ? lineEnd : mostAtOnce).replace(/[\ud800-\udbff]$/, '')
}

/** Breaking a word into lines takes time with the square of its length, unless its letters have fixed distances. */
export const hasEndlessWord = (text: string): boolean => /\S{1000}/.test(text)
