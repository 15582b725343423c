import type { ReactNode } from 'react'

const plain = /[^*_`~[\]<>\\#&@|$\s]| /u
/** Many paragraphs begin with a few strong words and a colon. */
const strong = /\*\*[\p{L}\d]+(?: [\p{L}\d]+)*(?:\*\*|[:.]\*\*(?= |$))/u
const code = /`[^\s`](?:[^\n`]*[^\s`])?`/u
const word = /[\p{L}\d]/u
/** Words that can be nothing but a paragraph, with strong words and short code in it that stand by themselves. */
const paragraph = new RegExp(
  `^(?=\\p{L}|\\*\\*|\`)(?:${plain.source}|(?<!${word.source})(?:${strong.source}|${code.source})(?!${word.source}|[*\`]))*$`,
  'u',
)
/** To look through more of it would hold the page up. */
const mostCharacters = 10_000
const address = /:\/\/|www\.|\S:\S/i
const marked = /\*\*([^*]+)\*\*|`([^`]+)`/g

/** The content of a plain paragraph, or null. Most of what an agent writes is plain, and the parser takes far longer. */
export function readSimpleParagraph(text: string): ReactNode[] | null {
  // More space before the words would make them code.
  const words = text.trimEnd().replace(/^ {1,3}(?! )/, '')
  if (words.length > mostCharacters || address.test(words) || !paragraph.test(words)) return null
  const nodes: ReactNode[] = []
  let end = 0
  for (const { index, 0: whole, 1: strongWords, 2: codeText } of words.matchAll(marked)) {
    nodes.push(words.slice(end, index))
    nodes.push(strongWords ? <strong key={index}>{strongWords}</strong> : <code key={index}>{codeText}</code>)
    end = index + whole.length
  }
  return [...nodes, words.slice(end)]
}
