import {
  $getSelection,
  $isElementNode,
  $isLineBreakNode,
  $isRangeSelection,
  $isTextNode,
  CLICK_COMMAND,
  COMMAND_PRIORITY_LOW,
  type LexicalEditor,
} from 'lexical'
import { $blockOf } from './suggest-changes.ts'

/**
 * Three clicks select a paragraph, or a line of it, and for the browser also the start of the next one. What is written
 * in its place would stand in one line with that.
 */
export const registerTripleClick = (editor: LexicalEditor): (() => void) =>
  editor.registerCommand(
    CLICK_COMMAND,
    (event) => {
      const selection = $getSelection()
      if (event.detail !== 3 || !$isRangeSelection(selection) || selection.isBackward()) return false
      const { anchor, focus } = selection
      const node = focus.getNode()
      // In front of an empty line, there is no text that it could stand in.
      const end = ($isElementNode(node) && node.getChildAtIndex(focus.offset)) || node
      const block = $blockOf(end)
      if ((end === node && focus.offset > 0) || !block) return false
      const next = block.isParentOf(anchor.getNode()) ? end : block
      const selected = selection
        .getNodes()
        .filter((node) => !$isElementNode(node) && !next.is(node) && !next.isParentOf(node))
      if (next === end && !$isLineBreakNode(selected.at(-1))) return false
      const last = selected.findLast($isTextNode)
      if (last) focus.set(last.getKey(), last.getTextContentSize(), 'text')
      return false
    },
    COMMAND_PRIORITY_LOW,
  )
