import {
  $createTextNode,
  $getSelection,
  $isElementNode,
  $isRangeSelection,
  $isTextNode,
  type LexicalNode,
} from 'lexical'
import { $suggestionAround } from '../markup/suggestions.ts'

/** Without a letter there is no text to write in. The toolkit puts the same one there, and takes it away again. */
export const compositionMark = '\u200B'

/**
 * What is written at the edge of a suggestion lands outside. An input method loses its place when its text is moved
 * while it writes, so the caret has to go outside before.
 */
export function $placeComposition(): void {
  const selection = $getSelection()
  if (!$isRangeSelection(selection) || !selection.isCollapsed()) return
  const { anchor } = selection
  const node = anchor.getNode()
  if (!$isTextNode(node)) return
  const isAtStart = anchor.offset === 0
  const isAtEnd = anchor.offset === node.getTextContentSize()
  let edge: LexicalNode = node
  for (let around = $suggestionAround(node); around; around = $suggestionAround(around.getParent())) {
    const isEdge =
      (isAtStart && node.is(around.getFirstDescendant())) || (isAtEnd && node.is(around.getLastDescendant()))
    if (isEdge) edge = around
  }
  // The browser takes the start of a text for the end of what is before it.
  if (edge === node && !(isAtStart && $isElementNode(node.getPreviousSibling()))) return
  const place = $createTextNode(compositionMark)
  if (isAtStart) edge.insertBefore(place)
  else edge.insertAfter(place)
  place.selectEnd()
}
