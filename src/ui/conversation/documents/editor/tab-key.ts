import { $isCodeNode } from '@lexical/code-core'
import { $isListItemNode } from '@lexical/list'
import {
  $findMatchingParent,
  $getSelection,
  $isRangeSelection,
  COMMAND_PRIORITY_LOW,
  INDENT_CONTENT_COMMAND,
  INSERT_TAB_COMMAND,
  KEY_TAB_COMMAND,
  type LexicalEditor,
  OUTDENT_CONTENT_COMMAND,
} from 'lexical'

/** The key nests list items and indents code. Elsewhere it leaves the text, as it does on the rest of the page. */
export const registerTabKey = (editor: LexicalEditor): (() => void) =>
  editor.registerCommand(
    KEY_TAB_COMMAND,
    (event) => {
      const selection = $getSelection()
      if (!$isRangeSelection(selection)) return false
      const node = selection.anchor.getNode()
      const item = $findMatchingParent(node, $isListItemNode)
      if (event.shiftKey) {
        if (!item || item.getIndent() === 0) return false
        editor.dispatchCommand(OUTDENT_CONTENT_COMMAND, undefined)
      } else if (item) {
        // The first item of a list has none that it could stand under.
        if (item.getPreviousSibling()) editor.dispatchCommand(INDENT_CONTENT_COMMAND, undefined)
      } else if ($findMatchingParent(node, $isCodeNode)) editor.dispatchCommand(INSERT_TAB_COMMAND, undefined)
      else return false
      event.preventDefault()
      return true
    },
    COMMAND_PRIORITY_LOW,
  )
