import { createEmptyHistoryState, registerHistory } from '@lexical/history'
import {
  $addUpdateTag,
  $getSelection,
  $isElementNode,
  $isRangeSelection,
  COMMAND_PRIORITY_LOW,
  DELETE_CHARACTER_COMMAND,
  DELETE_LINE_COMMAND,
  DELETE_WORD_COMMAND,
  type ElementNode,
  HISTORY_PUSH_TAG,
  INSERT_PARAGRAPH_COMMAND,
  type LexicalEditor,
  mergeRegister,
} from 'lexical'
import { stepPauseMs } from './typing-steps.ts'

/** Whether the caret stands where its block begins or ends. */
function $isAtEdge(isStart: boolean): boolean {
  const selection = $getSelection()
  if (!$isRangeSelection(selection) || !selection.isCollapsed()) return false
  const { offset } = selection.anchor
  const node = selection.anchor.getNode()
  const block = [node, ...node.getParents()].find((each) => $isElementNode(each) && !each.isInline()) as ElementNode
  const edge = isStart ? block.getFirstDescendant() : block.getLastDescendant()
  return offset === (isStart ? 0 : node.getTextContentSize()) && node.is(edge ?? block)
}

/**
 * Lets the person undo what they did. In front of a comment or link no text changes by a new line, or one less, and the
 * history would take that for no change.
 */
export const registerUndoSteps = (editor: LexicalEditor): (() => void) =>
  mergeRegister(
    registerHistory(editor, createEmptyHistoryState(), stepPauseMs),
    editor.registerCommand(
      INSERT_PARAGRAPH_COMMAND,
      () => {
        $addUpdateTag(HISTORY_PUSH_TAG)
        return false
      },
      COMMAND_PRIORITY_LOW,
    ),
    ...[DELETE_CHARACTER_COMMAND, DELETE_WORD_COMMAND, DELETE_LINE_COMMAND].map((command) =>
      editor.registerCommand(
        command,
        (isBackward) => {
          if ($isAtEdge(isBackward)) $addUpdateTag(HISTORY_PUSH_TAG)
          return false
        },
        COMMAND_PRIORITY_LOW,
      ),
    ),
  )
