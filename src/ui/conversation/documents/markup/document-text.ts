import { $isCodeNode } from '@lexical/code-core'
import { $isLinkNode } from '@lexical/link'
import { $createMarkNode } from '@lexical/mark'
import { $convertToMarkdownString, $generateNodesFromMarkdownString } from '@lexical/markdown'
import {
  $createLineBreakNode,
  $createParagraphNode,
  $createTextNode,
  $generateNodesFromRawText,
  $getNodeByKey,
  $getRoot,
  $isElementNode,
  $isTextNode,
  $setSelection,
  HISTORY_MERGE_TAG,
  type EditorState,
  type ElementNode,
  type LexicalEditor,
  type LexicalNode,
  type NodeKey,
  type TextNode,
  type UpdateTag,
} from 'lexical'
import { $placeCode, holdCode } from './held-code.ts'
import { withoutParting } from './part-blocks.ts'
import {
  heldLineBreak,
  type ScannedText,
  scanMarkup,
  suggestedCode,
  tokenPattern,
  withoutTokens,
} from './scan-markup.ts'
import { $createSuggestionNode, $isSuggestionNode, newSuggestionId } from './suggestion-node.ts'
import { markdownTransformers, writingTransformers } from './transformers.ts'

/** Blocks that came from one stretch of the text. While nobody touches them, they are written as they were read. */
interface Stretch {
  readonly keys: readonly NodeKey[]
  readonly source: string
  /** What stood between it and the one before it. */
  readonly gap: string
  readonly previous: Stretch | null
}

export interface DocumentText {
  load(markdown: string, tags?: readonly UpdateTag[]): void
  /** Reads only the beginning. The function reads on, and says whether there is still more. */
  open(markdown: string): () => boolean
  write(): string
}

const listLine = /^\s*(?:[-*+]|\d+\.|\[[\sx]?\])\s/i
/** One with the end of a mark behind it ends code. */
const codeFence = /(?<![^\u2029])[ \t]*(`{3,})(?!(?:==|\+\+|--|~~)\}|~>)[^`]*$/

interface Part {
  readonly text: string
  readonly gap: string
}

/** Splits a text where a blank line ends a block. Lists go on across such lines. */
export function splitBlocks(text: string): { readonly parts: readonly Part[]; readonly end: string } {
  const parts: Part[] = []
  let start = -1
  let end = 0
  let gapStart = 0
  let fence: RegExp | null = null
  let isList = false
  const finish = () => {
    if (start !== -1) parts.push({ text: text.slice(start, end), gap: text.slice(gapStart, start) })
    if (start !== -1) gapStart = end
    start = -1
  }
  let isAfterBlank = false
  for (let place = 0; place < text.length;) {
    const newline = text.indexOf('\n', place)
    const lineEnd = newline === -1 ? text.length : newline
    const line = text.slice(place, lineEnd)
    if (fence) {
      if (fence.test(line)) fence = null
      end = lineEnd
    } else if (line.trim() === '') isAfterBlank = true
    else {
      const isListLine = listLine.test(line)
      if (isAfterBlank && !(isList && isListLine)) finish()
      if (start === -1) {
        start = place
        isList = false
      }
      // Of marked blocks, several may stand in one line.
      isList ||= line.split(/[\u2029\uFDD1]/).some((each) => listLine.test(each))
      isAfterBlank = false
      const opening = codeFence.exec(line)
      if (opening) fence = new RegExp(String.raw`^[ \t]*\`{${opening[1]!.length},}[ \t]*(?:\u2029|$)`)
      end = lineEnd
    }
    place = lineEnd + 1
  }
  finish()
  return { parts, end: text.slice(gapStart) }
}

/** Makes blocks of Markdown. */
export function $readMarkdown(markdown: string): readonly LexicalNode[] {
  const { text, sources } = holdCode(markdown)
  const nodes = $generateNodesFromMarkdownString(text, markdownTransformers)
  for (const node of nodes) $placeCode(node, sources)
  for (const node of nodes)
    if ($isCodeNode(node)) node.splice(0, node.getChildrenSize(), $generateNodesFromRawText(node.getTextContent()))
  return nodes
}

/** So much of a long text is read at once. The first part is more than a window shows, and has to be there soon. */
const firstStep = 10_000
const stepSize = 30_000

/** What stands in the source for each part of the scanned text, which has the same lines. */
function createSources(markdown: string, { text, tokens }: ScannedText): (part: Part) => string {
  if (text === markdown) return (part) => part.text
  const lines = markdown.split(/(?<=[\n\u2028\u2029])/)
  const lineBreaksIn = (text: string) => withoutTokens(text, tokens).split('\n').length - 1
  let end = 0
  return ({ text, gap }) => {
    const start = end + lineBreaksIn(gap)
    end = start + lineBreaksIn(text)
    return lines
      .slice(start, end + 1)
      .join('')
      .replace(/\n$/, '')
  }
}

/** Makes blocks of a text, step by step. */
function createReading(markdown: string) {
  const scanned = scanMarkup(markdown)
  const { parts, end } = splitBlocks(scanned.text)
  const sourceOf = createSources(markdown, scanned)
  const ids = new Map<number, string>()
  let previous: Stretch | null = null
  let next = 0

  function $readPart(part: Part): { readonly nodes: readonly LexicalNode[]; readonly stretch: Stretch } {
    const nodes = $readMarkdown(withoutParting(part.text))
    for (const node of nodes) if ($isElementNode(node)) $placeConstructs(node, scanned, ids)
    const keys = nodes.map((node) => node.getKey())
    return { nodes, stretch: { keys, source: sourceOf(part), gap: part.gap, previous } }
  }

  return {
    end,
    isDone: () => next >= parts.length,
    $readStep(stretches: Map<NodeKey, Stretch>): LexicalNode[] {
      const blocks: LexicalNode[] = []
      const most = next === 0 ? firstStep : stepSize
      for (let size = 0; next < parts.length && size < most; next++) {
        size += parts[next]!.text.length
        const { nodes, stretch } = $readPart(parts[next]!)
        blocks.push(...nodes)
        for (const key of stretch.keys) stretches.set(key, stretch)
        previous = stretch
      }
      return blocks
    },
  }
}

type Item = LexicalNode | { readonly token: number }

const isToken = (item: Item): item is { readonly token: number } => 'token' in item

const $linesOf = (text: string): LexicalNode[] =>
  text
    .split(/[\n\u2028]/)
    .flatMap((line, index) => [
      ...(index > 0 ? [$createLineBreakNode()] : []),
      ...(line ? [$createTextNode(line)] : []),
    ])

/** The pieces of a text around its tokens and line breaks. */
function $piecesOf(node: TextNode, scanned: ScannedText, placed: ReadonlySet<number>): Item[] {
  const items: Item[] = []
  const addText = (text: string) => {
    for (const line of $linesOf(text))
      items.push($isTextNode(line) ? line.setFormat(node.getFormat()).setStyle(node.getStyle()) : line)
  }
  let pending = ''
  for (const [index, piece] of node.getTextContent().split(tokenPattern).entries()) {
    const token = Number(piece)
    if (index % 2 === 0) pending += piece
    else if (!placed.has(scanned.tokens[token]!.construct)) pending += scanned.tokens[token]!.source
    else {
      addText(pending)
      pending = ''
      items.push({ token })
    }
  }
  addText(pending)
  return items
}

/** Makes nodes of the tokens in a block. One whose ends lie in different elements stays the text that it was. */
function $placeConstructs(parent: ElementNode, scanned: ScannedText, ids: Map<number, string>): void {
  const children = parent.getChildren()
  const ends = new Map<number, number>()
  for (const child of children) {
    if ($isElementNode(child)) $placeConstructs(child, scanned, ids)
    else if ($isTextNode(child) && !child.hasFormat('code'))
      for (const [, index] of child.getTextContent().matchAll(tokenPattern)) {
        const { construct } = scanned.tokens[Number(index)]!
        ends.set(construct, (ends.get(construct) ?? 0) + 1)
      }
  }
  if ($isLinkNode(parent)) parent.setURL(withoutTokens(parent.getURL(), scanned.tokens))
  const isPlaced = (construct: number) => construct !== suggestedCode && ends.get(construct) === 2
  const placed = new Set($isCodeNode(parent) ? [] : [...ends.keys()].filter(isPlaced))
  const isTouched = (child: LexicalNode) => $isTextNode(child) && /[\uFDD0\u2028]/.test(child.getTextContent())
  if (!children.some(isTouched)) return

  const levels: LexicalNode[][] = [[]]
  const items = children.flatMap((child): Item[] =>
    isTouched(child) ? $piecesOf(child as TextNode, scanned, placed) : [child],
  )
  for (const item of items) {
    if (!isToken(item)) levels.at(-1)!.push(item)
    else if (scanned.tokens[item.token]!.isOpening) levels.push([])
    else {
      const content = levels.pop()!
      const around = levels.at(-1)!
      if (content.length === 0) continue
      const node = $createConstruct(scanned, scanned.tokens[item.token]!.construct, around.at(-1), ids)
      node.append(...content)
      around.push(node)
    }
  }
  parent.splice(0, parent.getChildrenSize(), levels[0]!)
}

function $createConstruct(
  { constructs }: ScannedText,
  index: number,
  before: LexicalNode | undefined,
  ids: Map<number, string>,
): ElementNode {
  const construct = constructs[index]!
  if (construct.type === 'comment') return $createMarkNode(construct.ids)
  const { type, pair, author } = construct
  const replaced = type === 'insert' && $isSuggestionNode(before) && before.getKind() === 'delete' ? before : null
  if (replaced?.getAuthor() === author) return $createSuggestionNode(type, replaced.getSuggestionId(), author)
  const id = ids.get(pair) ?? newSuggestionId()
  ids.set(pair, id)
  return $createSuggestionNode(type, id, author)
}

/** Only the children are asked for, so that one block can be written by itself. */
const $writeBlock = (block: LexicalNode) =>
  $convertToMarkdownString(writingTransformers, { getChildren: () => [block] } as unknown as ElementNode).replaceAll(
    heldLineBreak,
    '\n',
  )

/** A block next to one that came or went is a new node too, with nothing new in it. */
const hasOnlyMoved = (node: LexicalNode, known: LexicalNode | undefined) =>
  node.__parent === 'root' &&
  known !== undefined &&
  Object.entries(node).every(
    ([name, value]) => name === '__prev' || name === '__next' || value === known[name as keyof LexicalNode],
  )

/** The blocks in which something differs between two states. Nodes are never changed, only replaced. */
function changedBlocks(state: EditorState, known: EditorState): ReadonlySet<NodeKey> {
  const changed = new Set<NodeKey>()
  const [nodes, knownNodes] = [state._nodeMap, known._nodeMap]
  for (const [key, node] of nodes) {
    const before = knownNodes.get(key)
    if (before === node || hasOnlyMoved(node, before)) continue
    let block = key
    for (let parent = node.__parent; parent !== null && parent !== 'root'; parent = nodes.get(parent)?.__parent ?? null)
      block = parent
    changed.add(block)
  }
  return changed
}

/** Reads and writes the text of an editor. Writing costs only what was changed since. */
export function createDocumentText(editor: LexicalEditor): DocumentText {
  let known = editor.getEditorState()
  const stretches = new Map<NodeKey, Stretch>()
  const changed = new Set<Stretch>()
  let end = ''
  /** The blocks that were written anew. */
  const blocks = new Map<NodeKey, string>()

  function $write(): string {
    const pieces: string[] = []
    let last: Stretch | null = null
    const keys = $getRoot().getChildrenKeys()
    const add = (text: string, stretch: Stretch | undefined, isFirst: boolean) => {
      const isInPlace = stretch && isFirst && last === stretch.previous && (last !== null || pieces.length === 0)
      pieces.push(isInPlace ? stretch.gap : pieces.length === 0 ? '' : '\n\n', text)
      last = stretch ?? null
    }
    for (let index = 0; index < keys.length;) {
      const key = keys[index]!
      const stretch = stretches.get(key)
      const isWhole = stretch?.keys.every((each, offset) => keys[index + offset] === each)
      if (stretch && isWhole && !changed.has(stretch)) {
        add(stretch.source, stretch, true)
        index += stretch.keys.length
        continue
      }
      let text = blocks.get(key)
      if (text === undefined) blocks.set(key, (text = $writeBlock($getNodeByKey(key)!)))
      if (text.trim() !== '') add(text, stretch, stretch?.keys[0] === key)
      index++
    }
    return pieces.join('') + end
  }

  function open(markdown: string, tags: readonly UpdateTag[]): () => boolean {
    // Also without the signs that are put into it.
    const reading = createReading(markdown.replaceAll(/\r(?=\n)|[\uFDD0-\uFDD9]/g, ''))
    stretches.clear()
    changed.clear()
    blocks.clear()
    end = reading.end
    const read = (isFirst: boolean) => {
      editor.update(
        () => {
          const root = $getRoot()
          const added = reading.$readStep(stretches)
          if (isFirst) $setSelection(null)
          if (isFirst && added.length === 0) added.push($createParagraphNode())
          root.splice(isFirst ? 0 : root.getChildrenSize(), isFirst ? root.getChildrenSize() : 0, added)
        },
        { discrete: true, tag: [...tags] },
      )
      known = editor.getEditorState()
      // Lists of one kind that follow each other have become one.
      for (const [key, { previous }] of stretches) if (previous && !known._nodeMap.has(key)) changed.add(previous)
      return !reading.isDone()
    }
    read(true)
    return () => !reading.isDone() && read(false)
  }

  return {
    open: (markdown) => open(markdown, [HISTORY_MERGE_TAG]),
    load(markdown, tags = []) {
      const readOn = open(markdown, tags)
      while (readOn());
    },
    write() {
      const state = editor.getEditorState()
      for (const block of changedBlocks(state, known)) {
        blocks.delete(block)
        const stretch = stretches.get(block)
        if (stretch) changed.add(stretch)
      }
      known = state
      return state.read($write)
    },
  }
}
