import { $isListItemNode, $isListNode } from '@lexical/list'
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
import { $isHeadingNode } from '@lexical/rich-text'
import { $isElementNode, $isLineBreakNode, $isParagraphNode, $isTextNode, type LexicalNode } from 'lexical'
import { isCodeBlock } from './code-spans.ts'
import { heldLineBreak } from './scan-markup.ts'
import { $isSuggestionNode, cleanAuthor } from './suggestion-node.ts'
import { $writeText } from './write-text.ts'

/** A quote of several paragraphs has lines that are nothing but the sign. */
const quote: ElementTransformer = {
  ...QUOTE,
  regExp: /^>(?:\s|$)/,
  export: (node, ...rest) => QUOTE.export(node, ...rest)?.replaceAll(/^> $/gm, '>') ?? null,
}

/** To the toolkit, an inner list begins with the number of the one around it. */
const orderedList: ElementTransformer = {
  ...ORDERED_LIST,
  replace(parent, children, match, isImport) {
    const result = ORDERED_LIST.replace(parent, children, match, isImport)
    const item = children[0]?.getParent()
    const list = item?.getParent()
    if (isImport && $isListNode(list) && $isListItemNode(list.getParent()) && list.getFirstChild() === item)
      list.setStart(Number(match[2]))
    return result
  },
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
  // Pairs of round brackets may stand in an address as they are.
  export: (node, ...rest) => LINK.export!(node, ...rest)?.replaceAll(/\\\(([^\s()\\]*)\\\)/g, '($1)') ?? null,
  importRegExp: new RegExp(linkPattern),
  regExp: new RegExp(`${linkPattern}$`),
}

/** Named one by one: the whole set also has a rule for highlights, whose marks are those of a comment. */
export const markdownTransformers: Transformer[] = [
  HEADING,
  quote,
  CODE,
  orderedList,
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
  const text = node.getTextContent()
  // Code stands alone, and holds no marks. With either of them it is text.
  const isAlone = node.getPreviousSibling() === null && node.getNextSibling() === null
  const isCode = isAlone && isCodeBlock(text) && !node.getChildren().some($isElementNode)
  return `{${sign}${held(isCode ? text : exportChildren(node))}${sign}}{>>@${cleanAuthor(node.getAuthor())}<<}`
})

/** Text that begins like a heading or a list, but is none. */
const blockStart = /^(\s*)((?:#{1,6}|[-+]|\d+(?=\.))(?=\.?\s)|>(?=\s|$))/

function $beginsLine(node: LexicalNode): boolean {
  const [previous, parent] = [node.getPreviousSibling(), node.getParent()]
  if (previous === null && parent?.isInline()) return $beginsLine(parent)
  const block = node.getParents().find((each) => !each.isInline())
  if ($isParagraphNode(block)) return previous === null || $isLineBreakNode(previous)
  return ($isListItemNode(block) || parent?.isInline() === true) && $isLineBreakNode(previous)
}

/** Texts that follow each other are written together with the first. */
const plainText = written((node) => {
  if (!$isTextNode(node)) return null
  if ($isTextNode(node.getPreviousSibling())) return ''
  const texts = [node]
  for (let next = node.getNextSibling(); $isTextNode(next); next = next.getNextSibling()) texts.push(next)
  const text = $writeText(texts)
  if (!$beginsLine(node)) return text
  return text.replace(blockStart, (_, space: string, start: string) =>
    /\d/.test(start) ? `${space}${start}\\` : `${space}\\${start}`,
  )
})

/** A heading has one line, and an empty one would end the item of a list. */
const lineBreak = written((node) => {
  if (!$isLineBreakNode(node)) return null
  const [previous, parent] = [node.getPreviousSibling(), node.getParent()]
  if ($isHeadingNode(parent)) return ' '
  return $isListItemNode(parent) && (previous === null || $isLineBreakNode(previous)) ? '' : null
})

export const writingTransformers: Transformer[] = [
  commentMark,
  suggestion,
  ...markdownTransformers,
  lineBreak,
  plainText,
]
