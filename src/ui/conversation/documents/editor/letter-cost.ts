import { $getSelection, $isRootNode, type EditorDOMRenderConfig, type LexicalEditor } from 'lexical'

/** A letter in a long document should cost as little as one in a short one. What would walk through all of it ends here. */

/**
 * At every letter the toolkit would look through all blocks for text that has no block around it. Whatever comes into a
 * document comes in blocks.
 */
export const trustBlocks = (editor: LexicalEditor) => editor._nodes.get('root')!.transforms.clear()

/** Every change copies what was added since the nodes were last put in order, which after the opening is half of them. */
export function putNodesInOrder(editor: LexicalEditor): void {
  const nodes: unknown = editor.getEditorState()._nodeMap
  // Those of a short document are never out of order.
  if (!(nodes instanceof Map)) (nodes as { compact(isForced: boolean): void }).compact(true)
}

/**
 * Whenever anything on the page changes, React counts all letters before the caret of the element that is being written
 * in, unless that has these. The editor keeps its caret itself.
 */
export const ownCaret = { selectionStart: 0, selectionEnd: 0, value: '' }

/**
 * A step back can bring thousands of blocks and select them all. Chromium lays them out for the selection, which takes
 * seconds, unless they were laid out before it.
 */
export const layoutBeforeSelection: Partial<EditorDOMRenderConfig> = {
  $decorateDOM(node, _, element) {
    if ($isRootNode(node) && $getSelection()?.isCollapsed() === false) element.getBoundingClientRect()
  },
}
