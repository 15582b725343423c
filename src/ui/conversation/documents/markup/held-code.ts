import { $isLinkNode } from '@lexical/link'
import { $createTextNode, $isElementNode, $isTextNode, type LexicalNode } from 'lexical'

/*
 * Of a line, the toolkit reads the first code before the links and formats around a later one, whose signs then stay in
 * the text. So code passes it as a word, between signs that Markdown takes for what backticks are.
 */

const block = /(?<![^\n])[ \t]*(?<fence>`{3,})[^`\n]*(?![^\n])[^]*?(?:\n[ \t]*\k<fence>`*[ \t]*(?![^\n])|$)/
const blockOfOneLine = /(?<![^\n])[ \t]*```[^\n]*/
const escaped = /\\[^\n]/
const code = /(?<!`)(?<ticks>`+)(?!`)[^\n]*?[^`\n]\k<ticks>(?!`)/
const pattern = new RegExp([block, blockOfOneLine, escaped, code].map(({ source }) => source).join('|'), 'g')
const heldPattern = /\+\uFDD9(\d+)\uFDD9\+/g

export interface HeldCode {
  readonly text: string
  /** The code in it, with its backticks. */
  readonly sources: readonly string[]
}

export function holdCode(text: string): HeldCode {
  const sources: string[] = []
  const held = text.replaceAll(pattern, (found: string, _: unknown, ticks?: string) =>
    ticks ? `+\uFDD9${sources.push(found) - 1}\uFDD9+` : found,
  )
  return { text: held, sources }
}

function contentOf(source: string): string {
  const content = source.replaceAll(/^`+|`+$/g, '')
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
    const isCode = index % 2 === 1
    if (piece === '') continue
    const text = $createTextNode(isCode ? contentOf(sources[Number(piece)]!) : piece).setFormat(node.getFormat())
    node.insertBefore(isCode ? text.toggleFormat('code') : text)
  }
  node.remove()
}
