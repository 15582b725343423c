import { $isCodeNode } from '@lexical/code-core'
import { $isMarkNode, $unwrapMarkNode, $wrapSelectionInMarkNode, MarkNode } from '@lexical/mark'
import { $getSelection, $isRangeSelection, $nodesOfType, type LexicalNode, type NodeKey } from 'lexical'
import { isBlank } from '#shared/checks.ts'
import { newCommentId } from './suggestion-node.ts'

export type Anchors = ReadonlyMap<string, readonly NodeKey[]>

/** Where each comment stands, of marks in the order of the document. */
export function $anchorsOf(marks: readonly MarkNode[]): Anchors {
  const anchors = new Map<string, NodeKey[]>()
  for (const mark of marks)
    for (const id of mark.getIDs()) {
      const keys = anchors.get(id)
      if (keys) keys.push(mark.getKey())
      else anchors.set(id, [mark.getKey()])
    }
  return anchors
}

export function $removeAnchor(id: string): void {
  for (const mark of $nodesOfType(MarkNode)) {
    if (!mark.hasID(id)) continue
    mark.deleteID(id)
    if (mark.getIDs().length === 0) $unwrapMarkNode(mark)
  }
}

/** Marks the selected text. Code has no place for a mark, and a blank is nothing to comment on. */
export function $addAnchor(): { readonly id: string; readonly quote: string } | null {
  const selection = $getSelection()
  if (!$isRangeSelection(selection) || selection.isCollapsed()) return null
  if (selection.getNodes().some((node) => $isCodeNode(node) || $isCodeNode(node.getParent()))) return null
  const quote = selection.getTextContent()
  if (isBlank(quote)) return null
  const id = newCommentId()
  $wrapSelectionInMarkNode(selection, selection.isBackward(), id)
  return { id, quote }
}

export function $commentsAround(node: LexicalNode | null): readonly string[] {
  for (let each = node; each; each = each.getParent()) if ($isMarkNode(each)) return each.getIDs()
  return []
}
