import { $createCodeNode, $isCodeNode, type CodeNode } from '@lexical/code-core'
import { $createLinkNode, $isLinkNode, $toggleLink } from '@lexical/link'
import { $insertList, $isListItemNode, $isListNode, $removeList, type ListType } from '@lexical/list'
import { $createHeadingNode, $createQuoteNode, $isHeadingNode, $isQuoteNode } from '@lexical/rich-text'
import { $setBlocksType } from '@lexical/selection'
import {
  $createLineBreakNode,
  $createParagraphNode,
  $createTextNode,
  $getRoot,
  $getSelection,
  $isRangeSelection,
  type LexicalNode,
  type RangeSelection,
} from 'lexical'
import type { BlockType } from './document-modes.ts'

/** Where the selected text begins, whichever way it was selected. */
export const $startOf = (selection: RangeSelection): LexicalNode =>
  (selection.isBackward() ? selection.focus : selection.anchor).getNode()

export function $blockType(selection: RangeSelection): BlockType {
  const node = selection.anchor.getNode()
  for (let each: LexicalNode | null = node; each; each = each.getParent())
    if ($isListItemNode(each)) {
      const list = each.getParent()
      return $isListNode(list) ? list.getListType() : 'bullet'
    }
  const block = node.getTopLevelElement()
  if ($isHeadingNode(block)) return block.getTag() === 'h1' ? 'h1' : block.getTag() === 'h2' ? 'h2' : 'h3'
  if ($isQuoteNode(block)) return 'quote'
  return $isCodeNode(block) ? 'code' : 'paragraph'
}

export const $isInLink = (node: LexicalNode | null): boolean =>
  node !== null && ($isLinkNode(node) || $isInLink(node.getParent()))

/** Makes a link of what is selected, or none any more. Where nothing is selected, the address itself comes to stand. */
export function $setLink(address: string | null): void {
  const selection = $getSelection() ?? $getRoot().selectEnd()
  if (address === null || !$isRangeSelection(selection) || !selection.isCollapsed()) return $toggleLink(address)
  selection.insertNodes([$createLinkNode(address).append($createTextNode(address))])
}

/** Lines that become code together are one code. */
function $joinCode(codes: readonly CodeNode[]): void {
  const keys = new Set(codes.map((code) => code.getKey()))
  const isPart = (node: LexicalNode | null): node is CodeNode => node !== null && keys.has(node.getKey())
  for (const first of codes) {
    if (!first.isAttached() || isPart(first.getPreviousSibling())) continue
    for (let next = first.getNextSibling(); isPart(next); next = first.getNextSibling()) {
      first.append($createLineBreakNode(), ...next.getChildren())
      next.remove()
    }
  }
}

const listTypes: ReadonlySet<BlockType> = new Set<BlockType>(['bullet', 'number', 'check'])

export function $setBlock(block: BlockType): void {
  const selection = $getSelection()
  if (!$isRangeSelection(selection)) return
  if (listTypes.has(block)) {
    if ($blockType(selection) === block) $removeList()
    else $insertList(block as ListType)
    return
  }
  const codes: CodeNode[] = []
  $setBlocksType(selection, () => {
    if (block === 'quote') return $createQuoteNode()
    if (block === 'code') return codes[codes.push($createCodeNode()) - 1]!
    return block === 'paragraph' ? $createParagraphNode() : $createHeadingNode(block as 'h1' | 'h2' | 'h3')
  })
  $joinCode(codes)
}
