import { $createCodeNode, $isCodeNode } from '@lexical/code-core'
import { $isLinkNode } from '@lexical/link'
import { $insertList, $isListItemNode, $isListNode, $removeList, type ListType } from '@lexical/list'
import { $createHeadingNode, $createQuoteNode, $isHeadingNode, $isQuoteNode } from '@lexical/rich-text'
import { $setBlocksType } from '@lexical/selection'
import { $createParagraphNode, $getSelection, $isRangeSelection, type LexicalNode, type RangeSelection } from 'lexical'
import type { BlockType } from './document-modes.ts'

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

const listTypes: ReadonlySet<BlockType> = new Set<BlockType>(['bullet', 'number', 'check'])

export function $setBlock(block: BlockType): void {
  const selection = $getSelection()
  if (!$isRangeSelection(selection)) return
  if (listTypes.has(block)) {
    if ($blockType(selection) === block) $removeList()
    else $insertList(block as ListType)
    return
  }
  if (listTypes.has($blockType(selection))) $removeList()
  $setBlocksType($getSelection(), () => {
    if (block === 'quote') return $createQuoteNode()
    if (block === 'code') return $createCodeNode()
    return block === 'paragraph' ? $createParagraphNode() : $createHeadingNode(block as 'h1' | 'h2' | 'h3')
  })
}
