import {
  $getSelection,
  $isElementNode,
  $isRangeSelection,
  $isTextNode,
  CLICK_COMMAND,
  COMMAND_PRIORITY_LOW,
  type LexicalEditor,
} from 'lexical'
import { $blockOf } from './suggest-changes.ts'

/**
 * Three clicks select a paragraph, and for the browser also the start of the next one. What is written in its place
 * would stand in one line with that.
 */
export const registerTripleClick = (editor: LexicalEditor): (() => void) =>
  editor.registerCommand(
    CLICK_COMMAND,
    (event) => {
      const selection = $getSelection()
      if (event.detail !== 3 || !$isRangeSelection(selection) || selection.isBackward()) return false
      const { focus } = selection
      const next = $blockOf(focus.getNode())
      if (focus.offset > 0 || !next || next.isParentOf(selection.anchor.getNode())) return false
      const last = selection.getNodes().findLast((node) => !$isElementNode(node) && !next.isParentOf(node))
      if ($isTextNode(last)) focus.set(last.getKey(), last.getTextContentSize(), 'text')
      return false
    },
    COMMAND_PRIORITY_LOW,
  )
