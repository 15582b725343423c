import {
  $createParagraphNode,
  $getRoot,
  $isParagraphNode,
  $isRootNode,
  $nodesOfType,
  type LexicalNode,
  type NodeKey,
} from 'lexical'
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
    const text = node.getTextContent()
    const next =
      node.getKind() === 'insert'
        ? { ...known, inserted: known.inserted + text }
        : { ...known, deleted: known.deleted + text }
    found.set(id, next.inserted && next.deleted ? { ...next, kind: 'replace' } : next)
  }
  return [...found.values()]
}

function $unwrap(node: SuggestionNode): void {
  for (const child of node.getChildren()) node.insertBefore(child)
}

/** Settles the suggestions with one id, or all of them. */
export function $settleSuggestions(isAccepted: boolean, id?: string): void {
  for (const node of $nodesOfType(SuggestionNode)) {
    if (!node.isAttached() || (id !== undefined && node.getSuggestionId() !== id)) continue
    const parents = node.getParents()
    if ((node.getKind() === 'insert') === isAccepted) $unwrap(node)
    node.remove()
    // A comment on nothing but the text that went, and the sign of a list item or heading without any.
    for (const rest of parents)
      if (rest.isAttached() && rest.isEmpty() && !$isParagraphNode(rest) && !$isRootNode(rest)) rest.remove()
    if ($getRoot().isEmpty()) $getRoot().append($createParagraphNode())
  }
}

export function $suggestionAround(node: LexicalNode | null): SuggestionNode | null {
  for (let each = node; each; each = each.getParent()) if ($isSuggestionNode(each)) return each
  return null
}
