import { $createListItemNode, $createListNode, $isListItemNode, $isListNode } from '@lexical/list'
import {
  $findMatchingParent,
  $isElementNode,
  $isRangeSelection,
  COMMAND_PRIORITY_LOW,
  type ElementNode,
  type LexicalEditor,
  type LexicalNode,
  SELECTION_INSERT_CLIPBOARD_NODES_COMMAND,
} from 'lexical'
import { $startOf } from './blocks.ts'

const $isBlock = (node: LexicalNode | null | undefined): node is ElementNode => $isElementNode(node) && !node.isInline()

/** Between the items of a list that lies in another one, only items have a place. */
function $itemsOf(nodes: readonly LexicalNode[]): LexicalNode[] {
  const filled = nodes.filter((node) => node.getTextContent().trim() !== '')
  return filled.flatMap((node) => {
    if ($isListNode(node)) return node.getChildren()
    return $createListItemNode().append(...($isBlock(node) ? node.getChildren() : [node]))
  })
}

/** Fits what was copied elsewhere into the document. */
export const registerPastedContent = (editor: LexicalEditor): (() => void) =>
  editor.registerCommand(
    SELECTION_INSERT_CLIPBOARD_NODES_COMMAND,
    ({ nodes, selection }) => {
      if (!$isRangeSelection(selection)) return false
      const list = $findMatchingParent($startOf(selection), $isListItemNode)?.getParent()
      if (!$isListNode(list) || !$isListItemNode(list.getParent())) return false
      if (nodes.length < 2 || !nodes.some($isBlock)) return false
      const items = $itemsOf(nodes)
      if (items.length > 0) selection.insertNodes([$createListNode(list.getListType()).append(...items)])
      return true
    },
    COMMAND_PRIORITY_LOW,
  )
