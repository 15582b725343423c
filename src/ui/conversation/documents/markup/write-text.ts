import { $isLinkNode } from '@lexical/link'
import {
  $isLineBreakNode,
  $isParagraphNode,
  $isTextNode,
  type LexicalNode,
  type TextFormatType,
  type TextNode,
} from 'lexical'

/*
 * Writes text with its formats. The toolkit escapes every character that could ever mean something, so one letter would
 * rewrite a whole paragraph, and it loses the end of a format at a blank.
 */

const isLetter = (sign: string | undefined) => sign !== undefined && /[\p{L}\p{N}]/u.test(sign)
const isSpace = (sign: string | undefined) => sign !== undefined && /\s/.test(sign)

/** Whether its line is one of a table, which stands in a document as Markdown writes it. */
function $isInTable(node: LexicalNode): boolean {
  const [previous, parent] = [node.getPreviousSibling(), node.getParent()]
  if (previous && !$isLineBreakNode(previous)) return $isInTable(previous)
  if (!previous && parent?.isInline()) return $isInTable(parent)
  const isPlain = $isTextNode(node) && node.getFormat() === 0
  return isPlain && $isParagraphNode(parent) && /^\s*\|/.test(node.getTextContent())
}

function meansNothing(node: TextNode, text: string, index: number): boolean {
  const [before, sign, after] = [text[index - 1], text[index], text[index + 1]]
  switch (sign) {
    case '[':
    case ']': {
      // A picture without a description is text to the toolkit.
      if (text.startsWith('![](', sign === '[' ? index - 1 : index - 2)) return true
      // A picture is read as a link. When it was one too, that ends behind it.
      if (index === 0 && sign === ']' && $isLinkNode(node.getPreviousSibling())) return true
      if (node.getParents().some($isLinkNode) && !/^(?:[^[\]]|\[[^[\]]*\])*$/.test(text)) return false
      const mayBeLink = sign === '[' ? text.includes('](', index) : after === '('
      return !mayBeLink && !/^\s*\[[\sx]?\]\s/i.test(text)
    }
    case '_':
      return isLetter(before) && isLetter(after)
    case '*':
      return (
        isSpace(before) && isSpace(after) && text.slice(0, index).trim() !== '' && text.slice(index + 1).trim() !== ''
      )
    case '~': {
      // There it would join the signs for struck text.
      const isBesideTag = node.hasFormat('strikethrough') || (index === 0 && $isTextNode(node.getPreviousSibling()))
      return !isBesideTag && before !== '~' && (isLetter(after) || after === '/')
    }
    case '\\':
      return (isLetter(after) && index < text.length - 2) || (after === '|' && $isInTable(node))
    case '&':
      return after !== undefined && after !== '#'
    default:
      return false
  }
}

const reference = (sign: string) => `&#${sign.codePointAt(0)};`

const escaped = (node: TextNode, text: string) =>
  text
    .replaceAll(/[[\]*_`~\\&]/g, (sign, index: number) => {
      if (meansNothing(node, text, index)) return sign
      return /[[\]&]/.test(sign) ? reference(sign) : `\\${sign}`
    })
    // Else these signs would be a suggestion or a comment the next time.
    .replaceAll(/\{(?=\+\+|--|==)|(?:\+|-|=)(?=[-+=]\})/g, (sign) => `${sign}\\`)

function codeOf(text: string): string {
  const runs = new Set<string>(text.match(/`+/g))
  let fence = '`'
  while (runs.has(fence)) fence += '`'
  const isPadded = /^`|`$|^ .*[^ ].* $/s.test(text)
  return isPadded ? `${fence} ${text} ${fence}` : fence + text + fence
}

const writeContent = (node: TextNode) =>
  node.hasFormat('code') ? codeOf(node.getTextContent()) : escaped(node, node.getTextContent())

const tags: readonly (readonly [TextFormatType, string])[] = [
  ['bold', '**'],
  ['italic', '*'],
  ['strikethrough', '~~'],
]

/** The tags of each text. Nobody sees them at a blank, where they could neither begin nor end. */
function tagsOf(texts: readonly TextNode[]): string[][] {
  const own = texts.map((text) => tags.flatMap(([format, tag]) => (text.hasFormat(format) ? tag : [])))
  const isBlank = texts.map((text) => !text.hasFormat('code') && text.getTextContent().trim() === '')
  return own.map((each, index) => {
    if (!isBlank[index]) return each
    const [before, after] = [isBlank.lastIndexOf(false, index), isBlank.indexOf(false, index)]
    if (before === -1 || after === -1) return []
    return each.filter((tag) => own.slice(before, after + 1).every((other) => other.includes(tag)))
  })
}

/** The toolkit does not count the backslash. */
const isSign = (text: string | undefined) => text !== undefined && /[!-/:-@[\]-`{-~]/.test(text)
const isOneRun = (text: string) => /^(.)\1*$/.test(text)
const firstLetter = /^(?:\\[!-/:-@[-`{-~]|.)/su
const lastLetter = /(?:\\[!-/:-@[-`{-~]|.)$/su
const asReference = (letter: string) =>
  reference(letter.length > 1 && letter.startsWith('\\') ? letter.slice(1) : letter)

/**
 * Between a letter and another sign, tags are taken for text. The letter has to look like a sign as well, which it does
 * as a reference.
 */
function fitToTags(before: string, closing: string, opening: string, after: string): [before: string, after: string] {
  const isOne = isOneRun(closing + opening)
  const isEndHeld = !closing || !isOneRun(closing.at(-1)! + opening) || (isOne && !isSign(before.at(-1)))
  const isStartHeld = !opening || !isOneRun(closing + opening[0]!) || (isOne && !isSign(after[0]))
  return [
    isStartHeld || isSign(before.at(-1)) ? before : before.replace(lastLetter, asReference),
    isEndHeld || isSign(after[0]) ? after : after.replace(firstLetter, asReference),
  ]
}

/** Writes texts that follow each other. */
export function $writeText(texts: readonly TextNode[]): string {
  const wanted = tagsOf(texts)
  const endOf = (tag: string, from: number) => {
    const end = wanted.findIndex((each, index) => index > from && !each.includes(tag))
    return end === -1 ? wanted.length : end
  }
  const open: string[] = []
  const written: string[] = []
  let last = ''
  for (let index = 0; index <= texts.length; index++) {
    const next = wanted[index] ?? []
    const firstEnding = open.findIndex((tag) => !next.includes(tag))
    const closing = firstEnding === -1 ? '' : open.splice(firstEnding).toReversed().join('')
    const begun = next.filter((tag) => !open.includes(tag)).toSorted((a, b) => endOf(b, index) - endOf(a, index))
    open.push(...begun)
    const opening = begun.join('')
    const text = index < texts.length ? writeContent(texts[index]!) : ''
    if (closing === '' && opening === '') {
      last += text
      continue
    }
    // Tags hold only next to a letter.
    let before = last.trimEnd()
    let after = text.trimStart()
    const blank = last.slice(before.length) + text.slice(0, text.length - after.length)
    if (blank === '') [before, after] = fitToTags(before, closing, opening, after)
    last = before + closing + blank + opening
    if (after === '') continue
    written.push(last)
    last = after
  }
  return written.join('') + last
}
