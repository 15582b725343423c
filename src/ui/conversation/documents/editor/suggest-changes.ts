import { $isCodeNode } from '@lexical/code-core'
import {
  $createTextNode,
  $getSelection,
  $isElementNode,
  $isLineBreakNode,
  $isRangeSelection,
  $isTextNode,
  $setSelection,
  type ElementNode,
  type LexicalNode,
  type RangeSelection,
  type TextNode,
} from 'lexical'
import {
  $createSuggestionNode,
  $isSuggestionNode,
  cleanAuthor,
  newSuggestionId,
  type SuggestionNode,
} from '../markup/suggestion-node.ts'
import { $suggestionAround } from '../markup/suggestions.ts'

export type Granularity = 'character' | 'word' | 'lineboundary'

const $isInCode = (node: LexicalNode | null): boolean =>
  node !== null && ($isCodeNode(node) || $isInCode(node.getParent()))

const $isDeleted = (node: LexicalNode): boolean => {
  for (let around = $suggestionAround(node); around; around = $suggestionAround(around.getParent()))
    if (around.getKind() === 'delete') return true
  return false
}

const isOwn = (node: SuggestionNode, author: string, kind: 'insert' | 'delete'): boolean =>
  node.getKind() === kind && cleanAuthor(node.getAuthor()) === author

/** Puts a new insertion where the caret is. */
function $place(selection: RangeSelection, text: TextNode, author: string): void {
  const { anchor } = selection
  const node = anchor.getNode()
  const around = $suggestionAround(node)
  if (around && isOwn(around, author, 'insert')) {
    // At its edge the toolkit would write outside.
    if ($isTextNode(node)) {
      const [before, after] = anchor.offset === 0 ? [null, node] : node.splitText(anchor.offset)
      if (before) before.insertAfter(text)
      else after!.insertBefore(text)
    } else if ($isElementNode(node)) node.splice(anchor.offset, 0, [text])
    return
  }
  const insertion = $createSuggestionNode(
    'insert',
    around && isOwn(around, author, 'delete') ? around.getSuggestionId() : newSuggestionId(),
    author,
  )
  insertion.append(text)
  if (around) {
    const isAtStart = anchor.offset === 0 && node.is($isTextNode(node) ? around.getFirstDescendant() : around)
    if (isAtStart && !isOwn(around, author, 'delete')) around.insertBefore(insertion)
    else around.insertAfter(insertion)
  } else if ($isTextNode(node)) {
    if (anchor.offset === 0) node.insertBefore(insertion)
    else node.splitText(anchor.offset)[0]!.insertAfter(insertion)
  } else if ($isElementNode(node)) node.splice(anchor.offset, 0, [insertion])

  const previous = insertion.getPreviousSibling()
  const target = $isSuggestionNode(previous) && isOwn(previous, author, 'insert') ? previous : insertion
  if (target !== insertion) {
    target.append(...insertion.getChildren())
    insertion.remove()
  }
  const next = target.getNextSibling()
  if ($isSuggestionNode(next) && isOwn(next, author, 'insert')) {
    target.append(...next.getChildren())
    next.remove()
  }
}

export function $suggestText(written: string, author: string): void {
  const content = written.replaceAll(/\s*[\n\r]\s*/g, ' ')
  let selection = $getSelection()
  if (!$isRangeSelection(selection) || content === '') return
  if (!selection.isCollapsed()) $suggestDeletion(selection, author, false)
  selection = $getSelection()
  if (!$isRangeSelection(selection) || $isInCode(selection.anchor.getNode())) return
  const text = $createTextNode(content).setFormat(selection.format)
  $place(selection, text, author)
  text.selectEnd()
}

function $collapse(selection: RangeSelection): void {
  const { key, offset, type } = selection.isBackward() ? selection.focus : selection.anchor
  selection.anchor.set(key, offset, type)
  selection.focus.set(key, offset, type)
}

/** The person's own deletion that the text lies in or next to. Letters taken away one by one are one suggestion. */
function $touchedDeletion(pieces: readonly LexicalNode[], author: string): SuggestionNode | undefined {
  const around = [pieces[0]?.getPreviousSibling(), ...pieces.map($suggestionAround), pieces.at(-1)?.getNextSibling()]
  return around.filter($isSuggestionNode).find((node) => isOwn(node, author, 'delete'))
}

/** Deletions of one suggestion that follow each other would be several once the text is read again. */
function $joinDeletions(deletions: readonly SuggestionNode[]): void {
  for (const deletion of deletions) {
    if (!deletion.isAttached()) continue
    for (const side of [deletion.getPreviousSibling(), deletion.getNextSibling()]) {
      if (!$isDeletionOf(side, deletion.getSuggestionId())) continue
      if (side.isBefore(deletion)) deletion.splice(0, 0, side.getChildren())
      else deletion.append(...side.getChildren())
      side.remove()
    }
  }
}

const $isDeletionOf = (node: LexicalNode | null, id: string): node is SuggestionNode =>
  $isSuggestionNode(node) && node.getKind() === 'delete' && node.getSuggestionId() === id

/** Strikes the selected text. What the person has added goes at once. */
export function $suggestDeletion(selection: RangeSelection, author: string, isBackward: boolean): void {
  const pieces = selection.extract().filter((node) => $isTextNode(node) || $isLineBreakNode(node))
  const id = $touchedDeletion(pieces, author)?.getSuggestionId() ?? newSuggestionId()
  const deletions: SuggestionNode[] = []
  const ownText: LexicalNode[] = []
  for (const piece of pieces) {
    if ($isInCode(piece)) continue
    const around = $suggestionAround(piece)
    if ($isDeleted(piece)) {
      if (around) deletions.push(around)
    } else if (around && isOwn(around, author, 'insert')) ownText.push(piece)
    else {
      const previous = piece.getPreviousSibling()
      let deletion = $isDeletionOf(previous, id) ? previous : null
      if (!deletion) {
        deletion = $createSuggestionNode('delete', id, author)
        piece.insertBefore(deletion)
      }
      deletion.append(piece)
      deletions.push(deletion)
    }
  }
  const edge = isBackward ? deletions[0] : deletions.at(-1)
  if (isBackward) edge?.selectStart()
  else edge?.selectEnd()
  if (!edge) {
    // The caret follows the text that goes.
    const place = isBackward ? ownText[0] : ownText.at(-1)
    if ($isTextNode(place)) place.select(isBackward ? 0 : undefined, isBackward ? 0 : undefined)
    // Where one block ends and the next begins, no text is selected. An input method would still write over it.
    else $collapse(selection)
  }
  for (const piece of ownText) piece.remove()
  $joinDeletions(deletions)
}

/** Whether something is selected that is not struck yet. */
function $takesText(selection: RangeSelection): boolean {
  if (selection.isCollapsed()) return false
  const [start, end] = selection.isBackward()
    ? [selection.focus, selection.anchor]
    : [selection.anchor, selection.focus]
  return selection.getNodes().some((node) => {
    if ($isLineBreakNode(node)) return !$isDeleted(node)
    if (!$isTextNode(node) || $isDeleted(node)) return false
    const from = start.key === node.getKey() ? start.offset : 0
    const to = end.key === node.getKey() ? end.offset : node.getTextContentSize()
    return to > from
  })
}

export const $blockOf = (node: LexicalNode): ElementNode | null => {
  for (let each: LexicalNode | null = node; each; each = each.getParent())
    if ($isElementNode(each) && !each.isInline()) return each
  return null
}

const maxSteps = 200

export function $suggestDeletionFrom(isBackward: boolean, granularity: Granularity, author: string): void {
  const selection = $getSelection()
  if (!$isRangeSelection(selection)) return
  if (!selection.isCollapsed()) return $suggestDeletion(selection, author, isBackward)
  const caret = selection.clone()
  const block = $blockOf(caret.anchor.getNode())
  for (let step = 0; step < maxSteps; step++) {
    const { key, offset } = selection.focus
    selection.modify('extend', isBackward, granularity)
    const hasMoved = selection.focus.key !== key || selection.focus.offset !== offset
    if (!hasMoved || !$blockOf(selection.focus.getNode())?.is(block)) break
    if ($takesText(selection)) return $suggestDeletion(selection, author, isBackward)
  }
  $setSelection(caret)
}
