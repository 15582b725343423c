import { $insertDataTransferForRichText } from '@lexical/clipboard'
import { $isCodeNode } from '@lexical/code-core'
import { $createListItemNode, $createListNode, $isListItemNode, $isListNode } from '@lexical/list'
import { $isQuoteNode } from '@lexical/rich-text'
import {
  $addUpdateTag,
  $copyNode,
  $createLineBreakNode,
  $createParagraphNode,
  $findMatchingParent,
  $getSelection,
  $isElementNode,
  $isRangeSelection,
  COMMAND_PRIORITY_LOW,
  type ElementNode,
  type LexicalEditor,
  type LexicalNode,
  mergeRegister,
  PASTE_COMMAND,
  PASTE_TAG,
  type RangeSelection,
  SELECTION_INSERT_CLIPBOARD_NODES_COMMAND,
} from 'lexical'
import { $startOf } from './blocks.ts'
import { tidyHtml } from './pasted-html.ts'
import { $blockOf } from './suggest-changes.ts'

const $isBlock = (node: LexicalNode | null | undefined): node is ElementNode => $isElementNode(node) && !node.isInline()

/** What stood in blocks of its own stands on lines of its own. */
const $linesOf = (nodes: readonly LexicalNode[], breaks: number): LexicalNode[] =>
  nodes.flatMap((node, index) => [
    ...(index > 0 && ($isBlock(node) || $isBlock(nodes[index - 1]))
      ? Array.from({ length: breaks }, $createLineBreakNode)
      : []),
    ...($isBlock(node) ? $linesOf(node.getChildren(), breaks) : [node]),
  ])

/** The blocks of a document hold text. Only lists lie in each other. */
function $flatten(block: LexicalNode): void {
  if (!$isBlock(block)) return
  const children = block.getChildren()
  if ($isListNode(block) || ($isListItemNode(block) && children.some($isListNode))) children.forEach($flatten)
  else if (children.some($isBlock)) block.splice(0, children.length, $linesOf(children, $isQuoteNode(block) ? 2 : 1))
}

/** Between the items of a list that lies in another one, only items have a place. */
function $itemsOf(nodes: readonly LexicalNode[]): LexicalNode[] {
  const items: ElementNode[] = []
  for (const [index, node] of nodes.entries()) {
    if ($isListNode(node)) items.push(...node.getChildren().filter($isListItemNode))
    else if (index > 0 && !$isBlock(node) && !$isBlock(nodes[index - 1])) items.at(-1)!.append(node)
    else items.push($createListItemNode().append(...($isBlock(node) ? node.getChildren() : [node])))
  }
  return items.filter((item) => item.getTextContent().trim() !== '')
}

/** The toolkit copies the whole text of an item as a list, which would part the sentence that it is put into. */
function $wordsOf([list, ...more]: readonly LexicalNode[]): readonly LexicalNode[] | null {
  if (!$isListNode(list) || more.length > 0 || list.getChildrenSize() !== 1) return null
  const words = (list.getFirstChild() as ElementNode).getChildren()
  return words.some($isBlock) ? $wordsOf(words) : words
}

const $isTable = (node: LexicalNode | undefined) => /^\|.*\|\n\| ---/.test(node?.getTextContent() ?? '')

/** What the text behind the caret stands in. When that is all of a heading or list item, it stays one. */
function $blockBehind({ anchor }: RangeSelection): ElementNode {
  const block = $blockOf(anchor.getNode())
  const isStart = anchor.offset === 0 && block?.getFirstDescendant()?.is(anchor.getNode())
  if (!block || !isStart) return $createParagraphNode()
  const list = block.getParent()
  if (!$isListItemNode(block) || !$isListNode(list)) return $copyNode(block)
  const type = list.getListType()
  return $createListNode(type, type === 'number' ? block.getValue() : 1).append($copyNode(block))
}

/** In one line with other text, a table would be none. The person writes on below it. */
function $insertApart(selection: RangeSelection, nodes: readonly LexicalNode[]): void {
  const before = $isTable(nodes[0]) && $createParagraphNode()
  selection.insertNodes([
    ...(before ? [before] : []),
    ...nodes,
    ...($isTable(nodes.at(-1)) ? [$blockBehind(selection)] : []),
  ])
  if (before && before.isAttached() && before.isEmpty()) before.remove()
}

/** Fits what was copied elsewhere into the document. */
export const registerPastedContent = (editor: LexicalEditor): (() => void) =>
  mergeRegister(
    editor.registerCommand(
      PASTE_COMMAND,
      (event) => {
        const selection = $getSelection()
        const data = 'clipboardData' in event && event.clipboardData
        if (!data || !$isRangeSelection(selection)) return false
        const [text, html] = [data.getData('text/plain'), data.getData('text/html')]
        if (text && $findMatchingParent($startOf(selection), $isCodeNode)) selection.insertRawText(text)
        else if (/<(?:img|table)\b/i.test(html)) {
          const tidied = new DataTransfer()
          tidied.setData('text/html', tidyHtml(html))
          $insertDataTransferForRichText(tidied, selection)
        } else return false
        $addUpdateTag(PASTE_TAG)
        event.preventDefault()
        return true
      },
      COMMAND_PRIORITY_LOW,
    ),
    editor.registerCommand(
      SELECTION_INSERT_CLIPBOARD_NODES_COMMAND,
      ({ nodes, selection }) => {
        nodes.forEach($flatten)
        if (!$isRangeSelection(selection)) return false
        const words = $wordsOf(nodes)
        if (words && $blockOf($startOf(selection))?.getTextContent()) {
          selection.insertNodes([...words])
          return true
        }
        const list = $findMatchingParent($startOf(selection), $isListItemNode)?.getParent()
        if (!$isListNode(list) || !$isListItemNode(list.getParent())) {
          if (!$isTable(nodes[0]) && !$isTable(nodes.at(-1))) return false
          $insertApart(selection, nodes)
          return true
        }
        if (!nodes.some($isBlock) || (nodes.length < 2 && !$isListNode(nodes[0]) && !$isTable(nodes[0]))) return false
        const rest = $isTable(nodes.at(-1)) ? [$createListItemNode()] : []
        const items = [...$itemsOf(nodes), ...rest]
        if (items.length > 0) selection.insertNodes([$createListNode(list.getListType()).append(...items)])
        for (const item of rest) if (item.isEmpty()) item.remove()
        return true
      },
      COMMAND_PRIORITY_LOW,
    ),
  )
