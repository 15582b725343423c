import { $isLinkNode } from '@lexical/link'
import { $isMarkNode } from '@lexical/mark'
import {
  BOLD_ITALIC_STAR,
  BOLD_ITALIC_UNDERSCORE,
  BOLD_STAR,
  BOLD_UNDERSCORE,
  CHECK_LIST,
  CODE,
  type ElementTransformer,
  HEADING,
  INLINE_CODE,
  ITALIC_STAR,
  ITALIC_UNDERSCORE,
  LINK,
  ORDERED_LIST,
  QUOTE,
  STRIKETHROUGH,
  type TextMatchTransformer,
  type Transformer,
  UNORDERED_LIST,
} from '@lexical/markdown'
import { $isParagraphNode, $isTextNode, type TextNode } from 'lexical'
import { heldLineBreak } from './scan-markup.ts'
import { $isSuggestionNode, cleanAuthor } from './suggestion-node.ts'

/** A quote of several paragraphs has lines that are nothing but the sign. */
const quote: ElementTransformer = {
  ...QUOTE,
  regExp: /^>(?:\s|$)/,
  export: (node, ...rest) => QUOTE.export(node, ...rest)?.replaceAll(/^> $/gm, '>') ?? null,
}

/** After an even number of backslashes, which escape nothing but each other. */
const linkStart = String.raw`\[(?<=(?<!\\)(?:\\\\)*\[)`
/** Only pairs of brackets, and escaped ones. */
const linkText = String.raw`((?:\\.|[^[\]\\\n]|\[(?:\\.|[^[\]\\\n])*\](?!\())+)`
const linkPattern = LINK.importRegExp!.source.replace(String.raw`\[(.+?)`, () => linkStart + linkText)

/**
 * To the toolkit, a link begins at the first bracket of the line, and what stands between loses its formats. One without
 * words would go, and its address with it: it stays text.
 */
const link: TextMatchTransformer = {
  ...LINK,
  importRegExp: new RegExp(linkPattern),
  regExp: new RegExp(`${linkPattern}$`),
}

/** Named one by one: the whole set also has a rule for highlights, whose marks are those of a comment. */
export const markdownTransformers: Transformer[] = [
  HEADING,
  quote,
  CODE,
  ORDERED_LIST,
  // Before the plain list, which would take its lines.
  CHECK_LIST,
  UNORDERED_LIST,
  INLINE_CODE,
  BOLD_ITALIC_STAR,
  BOLD_ITALIC_UNDERSCORE,
  BOLD_STAR,
  BOLD_UNDERSCORE,
  ITALIC_STAR,
  ITALIC_UNDERSCORE,
  STRIKETHROUGH,
  link,
]

const never = /(?!)/

const written = (write: NonNullable<TextMatchTransformer['export']>): TextMatchTransformer => ({
  type: 'text-match',
  dependencies: [],
  regExp: never,
  export: write,
})

/** A line break of a construct is one of its text, not of the block around it. */
const held = (text: string) => text.replaceAll('\n', heldLineBreak)

const commentMark = written((node, exportChildren) => {
  if (!$isMarkNode(node)) return null
  const content = held(exportChildren(node))
  const ids = node.getIDs().map((id) => `#${id}`)
  return ids.length === 0 ? content : `{==${content}==}{>>${ids.join(' ')}<<}`
})

const suggestion = written((node, exportChildren) => {
  if (!$isSuggestionNode(node)) return null
  const sign = node.getKind() === 'insert' ? '++' : '--'
  return `{${sign}${held(exportChildren(node))}${sign}}{>>@${cleanAuthor(node.getAuthor())}<<}`
})

/*
 * The toolkit escapes every character that could ever mean something, so one letter would rewrite a whole paragraph.
 * Those that mean nothing where they stand pass it in disguise.
 */
const disguised = '[]*_~\\<&'
const firstDisguise = 0xfdd1
const ownEscape = '\uFDDF'
/** Stands for nothing. At a blank alone, the toolkit forgets to end the formats that go no further. */
const nothing = '\uFDDE'
const disguise = (sign: string) => String.fromCharCode(firstDisguise + disguised.indexOf(sign))
const isLetter = (sign: string | undefined) => sign !== undefined && /[\p{L}\p{N}]/u.test(sign)
const isSpace = (sign: string | undefined) => sign !== undefined && /\s/.test(sign)

function meansNothing(node: TextNode, text: string, index: number): boolean {
  const [before, sign, after] = [text[index - 1], text[index], text[index + 1]]
  switch (sign) {
    case '[':
    case ']': {
      // A picture without a description is text to the toolkit.
      if (text.startsWith('![](', sign === '[' ? index - 1 : index - 2)) return true
      // A picture is read as a link. When it was one too, that ends behind it.
      if (index === 0 && sign === ']' && $isLinkNode(node.getPreviousSibling())) return true
      if ($isLinkNode(node.getParent()) && !/^(?:[^[\]]|\[[^[\]]*\])*$/.test(text)) return false
      const mayBeLink = sign === '[' ? text.includes('](', index) : after === '('
      return !mayBeLink && !/^\s*\[[\sx]?\]\s/i.test(text)
    }
    case '_':
      return isLetter(before) && isLetter(after)
    case '*':
      return isSpace(before) && isSpace(after) && text.slice(0, index).trim() !== ''
    case '~':
      return (before ?? node.getPreviousSibling() ?? ' ') !== '~' && isLetter(after)
    case '\\':
      return isLetter(after)
    case '&':
      return after !== undefined && after !== '#'
    default:
      return true
  }
}

const plainText = written((node, _, exportFormat) => {
  if (!$isTextNode(node)) return null
  const text = node.getTextContent()
  if (node.hasFormat('code')) return exportFormat(node, text)
  if (text.trim() === '' && $isTextNode(node.getPreviousSibling())) return exportFormat(node, nothing + text)
  const safe = text
    .replaceAll(/[[\]*_~\\<&]/g, (sign, index: number) => (meansNothing(node, text, index) ? disguise(sign) : sign))
    // Else these signs would be a suggestion or a comment the next time.
    .replaceAll(/\{(?=\+\+|--|==)|(?:\+|-|=)(?=[-+=]\})/g, (sign) => sign + ownEscape)
  return exportFormat(node, safe)
})

/** Text that begins like a heading or a list, but is none. */
const blockStart = /(^|\n)([^\S\n]*)((?:#{1,6}|[-+]|\d+(?=\.))(?=\.?\s)|>(?=\s|$))/g

const paragraph: ElementTransformer = {
  type: 'element',
  dependencies: [],
  regExp: never,
  replace: () => false,
  export: (node, exportChildren) =>
    $isParagraphNode(node)
      ? exportChildren(node)
          .replaceAll(nothing, '')
          .replaceAll(blockStart, (_, line: string, space: string, start: string) =>
            /\d/.test(start) ? `${line}${space}${start}\\` : `${line}${space}\\${start}`,
          )
      : null,
}

export const writingTransformers: Transformer[] = [
  commentMark,
  suggestion,
  ...markdownTransformers,
  plainText,
  paragraph,
]

const disguises = /[\uFDD1-\uFDDF\u2028]/g

export const withoutDisguises = (text: string): string =>
  text.replaceAll(disguises, (sign) => {
    if (sign === heldLineBreak) return '\n'
    if (sign === nothing) return ''
    return sign === ownEscape ? '\\' : disguised[sign.charCodeAt(0) - firstDisguise]!
  })
