import { $isCodeNode } from '@lexical/code-core'
import { $isListItemNode, $isListNode, type ListItemNode, type ListNode } from '@lexical/list'
import {
  $createTabNode,
  $findMatchingParent,
  $getSelection,
  $isLineBreakNode,
  $isRangeSelection,
  COMMAND_PRIORITY_LOW,
  INDENT_CONTENT_COMMAND,
  INSERT_TAB_COMMAND,
  KEY_TAB_COMMAND,
  type LexicalEditor,
  type LexicalNode,
  OUTDENT_CONTENT_COMMAND,
  type RangeSelection,
} from 'lexical'
import { $startOf } from './blocks.ts'

function $lineStart(node: LexicalNode): LexicalNode {
  const previous = node.getPreviousSibling()
  return previous && !$isLineBreakNode(previous) ? $lineStart(previous) : node
}

/** All lines of code that are selected, as the key would otherwise write over them. */
function $indentLines(selection: RangeSelection): void {
  const end = selection.isBackward() ? selection.anchor : selection.focus
  // Of a line at whose start the selection ends, nothing is selected.
  const isPast = (node: LexicalNode) => end.offset === 0 && node.is(end.getNode())
  const pieces = selection
    .getNodes()
    .filter((node) => !$isLineBreakNode(node) && $isCodeNode(node.getParent()) && !isPast(node))
  const starts = new Map(pieces.map($lineStart).map((node) => [node.getKey(), node]))
  for (const start of starts.values()) start.insertBefore($createTabNode())
}

function $listIn(item: LexicalNode | null | undefined): ListNode | null {
  const first = $isListItemNode(item) ? item.getFirstChild() : null
  return $isListNode(first) ? first : null
}

/** To the toolkit, the items under one that moves up stay where they are, two levels below it. */
function $takeAlong(item: ListItemNode): void {
  const list = $listIn(item.getNextSibling())
  const inner = $listIn(list?.getFirstChild())
  if (!list || !inner) return
  if (list.getChildrenSize() === 1) list.replace(inner)
  else if (list.getListType() === inner.getListType()) list.splice(0, 1, inner.getChildren())
}

/** The key nests list items and indents code. Elsewhere it leaves the text, as it does on the rest of the page. */
export const registerTabKey = (editor: LexicalEditor): (() => void) =>
  editor.registerCommand(
    KEY_TAB_COMMAND,
    (event) => {
      const selection = $getSelection()
      if (!$isRangeSelection(selection)) return false
      const node = $startOf(selection)
      const item = $findMatchingParent(node, $isListItemNode)
      if (event.shiftKey) {
        if (!item || item.getIndent() === 0) return false
        const items = new Set(selection.getNodes().map((each) => $findMatchingParent(each, $isListItemNode)))
        editor.dispatchCommand(OUTDENT_CONTENT_COMMAND, undefined)
        for (const each of items) if (each) $takeAlong(each)
      } else if (item) {
        // The first item of a list has none that it could stand under.
        if (item.getPreviousSibling()) editor.dispatchCommand(INDENT_CONTENT_COMMAND, undefined)
      } else if (!$findMatchingParent(node, $isCodeNode)) return false
      else if (selection.isCollapsed()) editor.dispatchCommand(INSERT_TAB_COMMAND, undefined)
      else $indentLines(selection)
      event.preventDefault()
      return true
    },
    COMMAND_PRIORITY_LOW,
  )
