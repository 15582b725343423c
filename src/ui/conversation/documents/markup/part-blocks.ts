import { codeBlock, codeInLine } from './code-spans.ts'

/** What makes a block of a line. */
const blockSign = /^[ \t]*(?:#{1,6}|>|(?:[-*+]|\d+\.)(?:[ \t]+\[[ x]\])?)[ \t]+/i
const marked =
  /(?<!\\)\{(?<kind>\+\+|--|==)(?<text>(?:(?!\{(?:\+\+|--|==)|(?:\+\+|--|==)\})[^])+)\k<kind>\}(?<tag>\{>>[^<>{}\n]+<<\})?/
const pattern = new RegExp([codeBlock, codeInLine, marked].map(({ source }) => source).join('|'), 'g')

const deepestIndent = 40

/**
 * Suggestions and comments stand inside of blocks. Whoever marks whole list items or headings at once, as agents do, gets
 * one in each.
 */
export function partMarkedBlocks(markdown: string): string {
  if (!/\{(?:\+\+|--|==)/.test(markdown)) return markdown
  return markdown.replaceAll(pattern, (found: string, ...more) => {
    const [place, , { kind, text, tag = '' }] = more.slice(-3) as [number, string, Partial<Record<string, string>>]
    // Lines of code that look like items are none.
    if (text === undefined || (kind === '==' && tag === '') || /^[ \t]*```/m.test(text)) return found
    const beginsLine = /(?:^|\n)[ \t]*$/.test(markdown.slice(Math.max(0, place - deepestIndent), place))
    const lines = text.split('\n').map((line, index) => {
      const sign = (index > 0 || beginsLine) && blockSign.exec(line)?.[0]
      return { sign: sign || '', text: sign ? line.slice(sign.length) : line }
    })
    if (lines.every(({ sign }) => sign === '')) return found
    return lines.map((line) => line.sign + (line.text.trim() && `{${kind}${line.text}${kind}}${tag}`)).join('\n')
  })
}
