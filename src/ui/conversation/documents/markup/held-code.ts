import { $isLinkNode } from '@lexical/link'
import { $createTextNode, $isElementNode, $isTextNode, type LexicalNode } from 'lexical'
import { codeBlock, codeInLine, ownLine } from './code-spans.ts'
import { heldLineBreak } from './scan-markup.ts'

/*
 * Of a line, the toolkit reads the first code before the links and formats around a later one, whose signs then stay in
 * the text. So code passes it as a word, between signs that Markdown takes for what backticks are. It also reads each
 * line by itself: one that leaves something open takes the next one along.
 */

const blockOfOneLine = /(?<![^\n])[ \t]*```[^\n]*/
/** To the toolkit, a backslash at the end of a line is always a line break. */
const lastBackslash = /(?<backslash>\\\\|&#92;)(?=[*_~]*\n)/
const escaped = /\\[^\n]/
const pattern = new RegExp(
  [codeBlock, blockOfOneLine, lastBackslash, escaped, codeInLine, /\n/].map(({ source }) => source).join('|'),
  'g',
)
const heldPattern = /\+\uFDD9(\d+)\uFDD9\+/g

/** An empty line at the end of code, which the toolkit leaves out. */
const lastLine = /(?<=\n)(?=\n[ \t]*`{3,}[ \t]*$)/

/** Between blanks they mean nothing. */
const signs = [/\*+(?=\S)|(?<=\S)\*+/g, /_+(?=\S)|(?<=\S)_+/g, /~~/g]
const isOpen = (line: string) =>
  signs.some((sign) => (line.match(sign)?.length ?? 0) % 2 === 1) || /\[[^\]]*$|\]\([^)]*$/.test(line)
/** Headings have one line, and the sign of a list item may stand alone in it. */
const isEnded = (line: string) =>
  /^\s*(?:#{1,6}\s|(?:[-*+]|\d+\.)?\s*(?:\[[\sxX]?\])?\s*$)|(?<!\\)(?:\\\\)*\\$| {2}$/.test(line)
const ownLineAt = new RegExp(ownLine, 'y')
const tableAt = /[ \t]*\|/y

export interface HeldCode {
  readonly text: string
  /** The code in it, with its backticks, and backslashes. */
  readonly sources: readonly string[]
}

export function holdCode(text: string): HeldCode {
  const sources: string[] = []
  let lineStart = 0
  const put = (source: string) => `+\uFDD9${sources.push(source) - 1}\uFDD9+`
  const hold = (found: string, _: unknown, backslash: string | undefined, ticks: string | undefined, place: number) => {
    tableAt.lastIndex = lineStart
    // Without its backslash, this sign would end a cell once it is written again.
    if (backslash || ticks || (found === '\\|' && tableAt.test(text))) return put(found)
    if (found === '\n') {
      const line = text.slice(lineStart, place)
      ownLineAt.lastIndex = place + 1
      if (isOpen(line) && !isEnded(line) && !ownLineAt.test(text)) return heldLineBreak
    }
    if (!found.startsWith('\\')) lineStart = place + found.length
    return found.replace(lastLine, () => put(''))
  }
  return { text: text.replaceAll(pattern, hold), sources }
}

function contentOf(source: string): string {
  if (!source.startsWith('`')) return source.replace(/\\\\|&#92;/, '\\')
  const content = source.replaceAll(/^`+|`+$/g, '').replaceAll(/\s*\n\s*/g, ' ')
  return /^ .*[^ ].* $/s.test(content) ? content.slice(1, -1) : content
}

export function $placeCode(node: LexicalNode, sources: readonly string[]): void {
  if (sources.length === 0) return
  if ($isLinkNode(node)) node.setURL(node.getURL().replaceAll(heldPattern, (_, index) => sources[Number(index)]!))
  if ($isElementNode(node)) for (const child of node.getChildren()) $placeCode(child, sources)
  if (!$isTextNode(node)) return
  const pieces = node.getTextContent().split(heldPattern)
  if (pieces.length === 1) return
  for (const [index, piece] of pieces.entries()) {
    const source = index % 2 === 1 ? sources[Number(piece)]! : null
    if (piece === '') continue
    const text = $createTextNode(source === null ? piece : contentOf(source)).setFormat(node.getFormat())
    node.insertBefore(source?.startsWith('`') ? text.toggleFormat('code') : text)
  }
  node.remove()
}
