import { codeBlock, isCodeBlock } from './code-spans.ts'

/*
 * Suggestions and comments stand inside of blocks. Of one around whole headings, list items or code, as agents write them,
 * each line gets a piece, behind the sign that makes it a block.
 */

/** Stands for the line break of a blank line in such a mark, which is read as a whole. It is white space, as that is. */
const heldBlankLine = '\u2029'
/** Ends a line that goes on in the source. */
const addedLineBreak = '\uFDD1'

const lineBreaks = String.raw`\n${heldBlankLine}${addedLineBreak}`
const blockSign = /#{1,6}[ \t]+|>[ \t]?|[ \t]*(?:[-*+]|\d+\.)[ \t]+(?:\[[ xX]\][ \t]+)?/.source
const beginsBlock = new RegExp(`^(?:${blockSign})`)
const holdsBlocks = new RegExp(`${addedLineBreak}|[${lineBreaks}](?:${blockSign}|[ \\t]*\`{3})`)
/** The rest of a line that was begun before the mark. Any other line is code, or words behind the sign of a block. */
const line = new RegExp(
  `^[^${lineBreaks}]+|(?<=[${lineBreaks}])(?:(?<code>${codeBlock.source})|(?<sign>${blockSign})?(?<words>[^${lineBreaks}]*))`,
  'g',
)

/** And line breaks at the end, which would make one with that behind the mark. */
const blankLines = /(?<=\n)(?:[^\S\n]*\n)+|(?<!\s)\s+$/g
const holdBlankLines = (text: string) => text.replaceAll('\n', heldBlankLine)

/** Puts something around a text, or around every piece of it. */
export function wrapPieces(
  text: string,
  beginsLine: boolean,
  around: (words: string) => string,
  aroundCode: (code: string) => string,
): { readonly text: string; readonly isParted: boolean } {
  const lines = beginsLine ? `\n${text}` : text
  if (!holdsBlocks.test(lines)) return { text: text && around(text), isParted: false }
  const parted = lines
    .replaceAll(line, (found: string, ...more) => {
      const { code, sign = '', words = found } = more.at(-1) as Partial<Record<string, string>>
      if (code !== undefined) return isCodeBlock(code) ? aroundCode(code) : around(code)
      return sign + (words.trim() ? around(words) : words)
    })
    .replaceAll(blankLines, holdBlankLines)
  return { text: beginsLine ? parted.slice(1) : parted, isParted: true }
}

/** What replaces a block stands below it. */
export const putBelow = (text: string, indent: string): string =>
  text && addedLineBreak + (beginsBlock.test(text) ? indent : addedLineBreak) + text

/** Code is a block of its own. */
export const putApart = (text: string): string =>
  addedLineBreak + addedLineBreak + text + addedLineBreak + addedLineBreak

/** The text as Markdown reads it. */
export const withoutParting = (text: string): string => text.replaceAll(/[\u2029\uFDD1]/g, '\n')
