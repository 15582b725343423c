import { $isCodeNode } from '@lexical/code-core'
import {
  $addUpdateTag,
  $createTextNode,
  $getNodeByKey,
  $getSelection,
  $isElementNode,
  $isLineBreakNode,
  $isRangeSelection,
  $isTextNode,
  $setSelection,
  BEFORE_INPUT_COMMAND,
  COMMAND_PRIORITY_CRITICAL,
  COMPOSITION_END_COMMAND,
  COMPOSITION_START_COMMAND,
  CONTROLLED_TEXT_INSERTION_COMMAND,
  CUT_COMMAND,
  DELETE_CHARACTER_COMMAND,
  DELETE_LINE_COMMAND,
  DELETE_WORD_COMMAND,
  DRAGSTART_COMMAND,
  DROP_COMMAND,
  type EditorState,
  FORMAT_ELEMENT_COMMAND,
  FORMAT_TEXT_COMMAND,
  HISTORY_MERGE_TAG,
  INDENT_CONTENT_COMMAND,
  INSERT_LINE_BREAK_COMMAND,
  INSERT_PARAGRAPH_COMMAND,
  INSERT_TAB_COMMAND,
  $onUpdate,
  KEY_BACKSPACE_COMMAND,
  type LexicalCommand,
  type LexicalEditor,
  type LexicalNode,
  mergeRegister,
  OUTDENT_CONTENT_COMMAND,
  PASTE_COMMAND,
  type RangeSelection,
  REMOVE_TEXT_COMMAND,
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
import { $placeComposition, compositionMark } from './composition-place.ts'

type Granularity = 'character' | 'word' | 'lineboundary'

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

function $suggestText(written: string, author: string): void {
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

/** Strikes the selected text. What the person has added goes at once. */
function $suggestDeletion(selection: RangeSelection, author: string, isBackward: boolean): void {
  const id = newSuggestionId()
  const pieces = selection.extract().filter((node) => $isTextNode(node) || $isLineBreakNode(node))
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
      let deletion = $isSuggestionNode(previous) && previous.getSuggestionId() === id ? previous : null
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
  }
  for (const piece of ownText) piece.remove()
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

const $blockOf = (node: LexicalNode): LexicalNode | null => {
  for (let each: LexicalNode | null = node; each; each = each.getParent())
    if ($isElementNode(each) && !each.isInline()) return each
  return null
}

const maxSteps = 200

function $suggestDeletionFrom(isBackward: boolean, granularity: Granularity, author: string): void {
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

const deletions: Readonly<Record<string, readonly [isBackward: boolean, granularity: Granularity]>> = {
  deleteContent: [true, 'character'],
  deleteContentBackward: [true, 'character'],
  deleteContentForward: [false, 'character'],
  deleteWordBackward: [true, 'word'],
  deleteWordForward: [false, 'word'],
  deleteSoftLineBackward: [true, 'lineboundary'],
  deleteSoftLineForward: [false, 'lineboundary'],
  deleteHardLineBackward: [true, 'lineboundary'],
  deleteHardLineForward: [false, 'lineboundary'],
  deleteEntireSoftLine: [true, 'lineboundary'],
}

const insertions: ReadonlySet<string> = new Set([
  'insertText',
  'insertReplacementText',
  'insertFromPaste',
  'insertFromPasteAsQuotation',
  'insertFromYank',
  'insertFromDrop',
  'insertTranspose',
])

const refused: readonly LexicalCommand<never>[] = [
  INSERT_PARAGRAPH_COMMAND,
  INSERT_LINE_BREAK_COMMAND,
  INSERT_TAB_COMMAND,
  INDENT_CONTENT_COMMAND,
  OUTDENT_CONTENT_COMMAND,
  FORMAT_TEXT_COMMAND,
  FORMAT_ELEMENT_COMMAND,
] as unknown as readonly LexicalCommand<never>[]

const textOf = (event: InputEvent): string => event.data ?? event.dataTransfer?.getData('text/plain') ?? ''

/** Makes suggestions of everything that the person does to the text. Returns the function that ends it. */
export function registerSuggestingMode(editor: LexicalEditor, name: string): () => void {
  const author = cleanAuthor(name)
  let beforeComposition: EditorState | null = null
  const on = <T>(command: LexicalCommand<T>, handle: (payload: T) => boolean) =>
    editor.registerCommand(command, handle, COMMAND_PRIORITY_CRITICAL)
  const remove = (granularity: Granularity) => (isBackward: boolean) => {
    $suggestDeletionFrom(isBackward, granularity, author)
    return true
  }

  function handleInput(event: InputEvent): boolean {
    // What an input method composes cannot be refused. It is made a suggestion when it is done.
    if (event.inputType === 'insertCompositionText' || event.isComposing) return false
    event.preventDefault()
    const selection = $getSelection()
    const [range] = event.getTargetRanges()
    if (event.inputType === 'insertReplacementText' && range && $isRangeSelection(selection))
      selection.applyDOMRange(range)
    const deletion = deletions[event.inputType]
    if (deletion) $suggestDeletionFrom(...deletion, author)
    else if (insertions.has(event.inputType)) $suggestText(textOf(event), author)
    return true
  }

  /** What an input method composes goes into the text as it is, and becomes a suggestion when it is done. */
  function $startComposition(): void {
    // The browser may have begun anew without an end.
    if (beforeComposition) $takeBackComposition()
    const selection = $getSelection()
    if ($isRangeSelection(selection) && !selection.isCollapsed()) $suggestDeletion(selection, author, false)
    $placeComposition()
    $onUpdate(() => (beforeComposition = editor.getEditorState()))
  }

  function $takeBackComposition(): boolean {
    const before = beforeComposition
    beforeComposition = null
    const caret = before?.read($getSelection)
    if (!before || !$isRangeSelection(caret) || !$getNodeByKey(caret.anchor.key)) return false
    const block = $blockOf(caret.anchor.getNode())
    // It moves along when its text goes.
    $setSelection(caret.clone())
    for (const node of $isElementNode(block) ? block.getAllTextNodes() : []) {
      const old = before._nodeMap.get(node.getKey())
      const marked = $isTextNode(old) ? old.__text : ''
      const text = marked.replaceAll(compositionMark, '')
      if (text === '') node.remove()
      else if (text !== node.getTextContent()) {
        node.setTextContent(text)
        if (node.getKey() !== caret.anchor.key) continue
        const offset = marked.slice(0, caret.anchor.offset).replaceAll(compositionMark, '').length
        node.select(offset, offset)
      }
    }
    return true
  }

  function finishComposition(composed: string): void {
    const before = beforeComposition
    if (!before) return
    const isCaretThere = editor.read(() => {
      const caret = before.read($getSelection)
      return $isRangeSelection(caret) && $getNodeByKey(caret.anchor.key) !== null
    })
    if (!isCaretThere) editor.setEditorState(before, { tag: HISTORY_MERGE_TAG })
    editor.update(() => $takeBackComposition() && $suggestText(composed, author), { discrete: true })
  }

  return mergeRegister(
    on(BEFORE_INPUT_COMMAND, handleInput),
    on(CONTROLLED_TEXT_INSERTION_COMMAND, (payload) => {
      const selection = $getSelection()
      // Where there is no text yet, an input method needs some to write in.
      if (payload === compositionMark) return $isRangeSelection(selection) && selection.anchor.type === 'text'
      $suggestText(typeof payload === 'string' ? payload : textOf(payload), author)
      return true
    }),
    on(COMPOSITION_START_COMMAND, () => {
      $startComposition()
      return false
    }),
    on(COMPOSITION_END_COMMAND, ({ data }) => {
      queueMicrotask(() => finishComposition(data))
      return false
    }),
    // At the start of a list the key would end the list.
    on(KEY_BACKSPACE_COMMAND, (event) => {
      event.preventDefault()
      return remove('character')(true)
    }),
    on(DELETE_CHARACTER_COMMAND, remove('character')),
    on(DELETE_WORD_COMMAND, remove('word')),
    on(DELETE_LINE_COMMAND, remove('lineboundary')),
    on(REMOVE_TEXT_COMMAND, () => remove('character')(true)),
    on(PASTE_COMMAND, (event) => {
      event.preventDefault()
      const data = 'clipboardData' in event ? event.clipboardData : null
      $addUpdateTag('paste')
      $suggestText(data?.getData('text/plain') ?? '', author)
      return true
    }),
    on(CUT_COMMAND, (event) => {
      const selection = $getSelection()
      if (!$isRangeSelection(selection) || selection.isCollapsed() || !event || !('clipboardData' in event)) return true
      event.preventDefault()
      event.clipboardData?.setData('text/plain', selection.getTextContent())
      $suggestDeletion(selection, author, true)
      return true
    }),
    ...[DROP_COMMAND, DRAGSTART_COMMAND].map((command) =>
      on(command, (event) => {
        event.preventDefault()
        return true
      }),
    ),
    ...refused.map((command) => on(command, () => true)),
  )
}
