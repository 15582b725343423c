import {
  $addUpdateTag,
  $getNodeByKey,
  $getSelection,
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
  mergeRegister,
  OUTDENT_CONTENT_COMMAND,
  PASTE_COMMAND,
  REMOVE_TEXT_COMMAND,
  UNDO_COMMAND,
} from 'lexical'
import { cleanAuthor } from '../markup/suggestion-node.ts'
import { $placeComposition, compositionMark } from './composition-place.ts'
import { $blockOf, $suggestDeletion, $suggestDeletionFrom, $suggestText, type Granularity } from './suggest-changes.ts'
import { createTypingSteps } from './typing-steps.ts'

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
  const steps = createTypingSteps(editor)
  const on = <T>(command: LexicalCommand<T>, handle: (payload: T) => boolean) =>
    editor.registerCommand(command, handle, COMMAND_PRIORITY_CRITICAL)
  const remove = (granularity: Granularity) => (isBackward: boolean) => {
    $dropLostComposition()
    steps.$join(`${granularity} ${isBackward}`)
    $suggestDeletionFrom(isBackward, granularity, author)
    return true
  }

  function handleInput(event: InputEvent): boolean {
    // What an input method composes cannot be refused. It is made a suggestion when it is done.
    if (event.inputType === 'insertCompositionText' || event.isComposing) return false
    event.preventDefault()
    $dropLostComposition()
    const selection = $getSelection()
    const [range] = event.getTargetRanges()
    if (event.inputType === 'insertReplacementText' && range && $isRangeSelection(selection))
      selection.applyDOMRange(range)
    steps.$join(event.inputType)
    const deletion = deletions[event.inputType]
    if (deletion) $suggestDeletionFrom(...deletion, author)
    else if (insertions.has(event.inputType)) $suggestText(textOf(event), author)
    return true
  }

  /** What an input method composes goes into the text as it is, and becomes a suggestion when it is done. */
  function $startComposition(): void {
    $dropLostComposition()
    const selection = $getSelection()
    if ($isRangeSelection(selection) && !selection.isCollapsed()) $suggestDeletion(selection, author, false)
    $placeComposition()
    $onUpdate(() => (beforeComposition = editor.getEditorState()))
  }

  /** The browser may begin anew, or write the text in another way, without an end. Later on the old state would undo more. */
  function $dropLostComposition(): void {
    const isSelected = $getSelection()?.isCollapsed() === false
    // Whoever has selected something since is done with it.
    if (isSelected) beforeComposition = null
    else if (beforeComposition) $takeBackComposition()
  }

  function $takeBackComposition(): boolean {
    const before = beforeComposition
    beforeComposition = null
    const caret = before?.read($getSelection)
    if (!before || !$isRangeSelection(caret) || !$getNodeByKey(caret.anchor.key)) return false
    const block = $blockOf(caret.anchor.getNode())
    // It moves along when its text goes.
    $setSelection(caret.clone())
    for (const node of block?.getAllTextNodes() ?? []) {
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
    // One step with what was composed. A step back would leave that in the text otherwise, where it is no suggestion.
    editor.update(() => $takeBackComposition() && $suggestText(composed, author), {
      discrete: true,
      tag: HISTORY_MERGE_TAG,
    })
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
    on(UNDO_COMMAND, () => {
      steps.end()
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
      $dropLostComposition()
      const data = 'clipboardData' in event ? event.clipboardData : null
      $addUpdateTag('paste')
      $suggestText(data?.getData('text/plain') ?? '', author)
      return true
    }),
    on(CUT_COMMAND, (event) => {
      $dropLostComposition()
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
