import {
  $createParagraphNode,
  $getRoot,
  $isLineBreakNode,
  $isParagraphNode,
  $isRootNode,
  $nodesOfType,
  type ElementNode,
  type LexicalNode,
  type NodeKey,
  type ParagraphNode,
} from 'lexical'
import { isCodeBlock } from './code-spans.ts'
import { $readMarkdown } from './document-text.ts'
import { $isSuggestionNode, type SuggestionKind, SuggestionNode } from './suggestion-node.ts'

export interface Suggestion {
  readonly id: string
  readonly author: string
  readonly kind: SuggestionKind | 'replace'
  readonly inserted: string
  readonly deleted: string
  /** The first of its nodes. */
  readonly key: NodeKey
}

/** Of nodes in the order of the document, one suggestion for each id. */
export function $summarize(nodes: readonly SuggestionNode[]): readonly Suggestion[] {
  const found = new Map<string, Suggestion>()
  for (const node of nodes) {
    const id = node.getSuggestionId()
    const known = found.get(id) ?? {
      id,
      author: node.getAuthor(),
      kind: node.getKind(),
      inserted: '',
      deleted: '',
      key: node.getKey(),
    }
    const half = node.getKind() === 'insert' ? 'inserted' : 'deleted'
    const isNewLine = known[half] !== '' && node.getPreviousSibling() === null
    const next = { ...known, [half]: known[half] + (isNewLine ? '\n' : '') + node.getTextContent() }
    found.set(id, next.inserted && next.deleted ? { ...next, kind: 'replace' } : next)
  }
  return [...found.values()]
}

function $unwrap(node: SuggestionNode): void {
  for (const child of node.getChildren()) node.insertBefore(child)
  node.remove()
}

/** A line in which nothing else stands goes with its text, also when that has a comment. */
function $removeText(node: SuggestionNode): void {
  let line: ElementNode = node
  for (let each = node.getParent(); each?.isInline() && each.getChildrenSize() === 1; each = each.getParent())
    line = each
  const [before, after] = [line.getPreviousSibling(), line.getNextSibling()]
  if ([before, after].every((each) => each === null || $isLineBreakNode(each))) (after ?? before)?.remove()
  node.remove()
}

/** Lines at the edges of a block in which nothing is left. */
function $trimLines(block: ElementNode): void {
  while ($isLineBreakNode(block.getFirstChild())) block.getFirstChild()!.remove()
  while ($isLineBreakNode(block.getLastChild())) block.getLastChild()!.remove()
}

/** Code has no place for a suggestion, and was text until now. */
function $makeCode(block: ParagraphNode): void {
  const text = block.getTextContent()
  if (!isCodeBlock(text) || block.getAllTextNodes().some($suggestionAround)) return
  for (const code of $readMarkdown(text)) block.insertBefore(code)
  block.remove()
}

/** Settles the suggestions with one id, or all of them. */
export function $settleSuggestions(isAccepted: boolean, id?: string): void {
  const touched = new Set<LexicalNode>()
  for (const node of $nodesOfType(SuggestionNode)) {
    if (!node.isAttached() || (id !== undefined && node.getSuggestionId() !== id)) continue
    const parents = node.getParents()
    if ((node.getKind() === 'insert') === isAccepted) $unwrap(node)
    else $removeText(node)
    for (const block of parents) if (!block.isInline()) $trimLines(block)
    for (const block of parents) touched.add(block)
    // A comment on nothing but the text that went, and the sign of a list item or heading without any.
    for (const rest of parents)
      if (rest.isAttached() && rest.isEmpty() && !$isParagraphNode(rest) && !$isRootNode(rest)) rest.remove()
    if ($getRoot().isEmpty()) $getRoot().append($createParagraphNode())
  }
  for (const block of touched) if ($isParagraphNode(block) && block.isAttached()) $makeCode(block)
}

export function $suggestionAround(node: LexicalNode | null): SuggestionNode | null {
  for (let each = node; each; each = each.getParent()) if ($isSuggestionNode(each)) return each
  return null
}
