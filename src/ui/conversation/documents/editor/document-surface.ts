import { LinkNode } from '@lexical/link'
import { registerCheckList, registerList } from '@lexical/list'
import { $createMarkNode, MarkNode } from '@lexical/mark'
import { registerMarkdownShortcuts } from '@lexical/markdown'
import { registerRichText } from '@lexical/rich-text'
import { registerNestedElementResolver } from '@lexical/utils'
import { dequal } from 'dequal'
import {
  $getRoot,
  $getSelection,
  $isRangeSelection,
  CAN_REDO_COMMAND,
  CAN_UNDO_COMMAND,
  CLEAR_HISTORY_COMMAND,
  COMMAND_PRIORITY_CRITICAL,
  COMMAND_PRIORITY_LOW,
  COMPOSITION_START_COMMAND,
  createEditor,
  FORMAT_TEXT_COMMAND,
  type ElementNode,
  HISTORY_PUSH_TAG,
  KEY_ESCAPE_COMMAND,
  type LexicalEditor,
  mergeRegister,
  REDO_COMMAND,
  type TextFormatType,
  UNDO_COMMAND,
} from 'lexical'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { $addAnchor, $anchorsOf, $commentsAround, $removeAnchor, type Anchors } from '../markup/anchors.ts'
import { createDocumentText, type DocumentText } from '../markup/document-text.ts'
import { documentNodes } from '../markup/node-set.ts'
import { SuggestionNode } from '../markup/suggestion-node.ts'
import { $settleSuggestions, $suggestionAround, $summarize, type Suggestion } from '../markup/suggestions.ts'
import { markdownTransformers } from '../markup/transformers.ts'
import { agentReplayTag } from '../replay/replay-agent-edit.ts'
import { $blockType, $isInLink, $setBlock, $setLink } from './blocks.ts'
import { $placeComposition } from './composition-place.ts'
import { type BlockType, type DocumentMode, textFormats } from './document-modes.ts'
import { followNodes } from './follow-nodes.ts'
import { layoutBeforeSelection, ownCaret, putNodesInOrder, trustBlocks } from './letter-cost.ts'
import { registerListNumbers } from './list-numbers.ts'
import { registerPastedContent } from './pasted-content.ts'
import { registerSuggestingMode } from './suggesting-mode.ts'
import { registerTabKey } from './tab-key.ts'
import { registerTripleClick } from './triple-click.ts'
import { typedChecklist } from './typed-checklist.ts'
import { registerUndoSteps } from './undo-steps.ts'

/** What the controls above the text have to know. */
export interface SurfaceControls {
  readonly canUndo: boolean
  readonly canRedo: boolean
  readonly block: BlockType
  readonly formats: readonly TextFormatType[]
  readonly isLink: boolean
  readonly hasSelection: boolean
}

/** Each part stays the same while nothing in it changes. */
export interface SurfaceSnapshot {
  readonly isReady: boolean
  readonly isEmpty: boolean
  readonly controls: SurfaceControls
  readonly suggestions: readonly Suggestion[]
  readonly anchors: Anchors
  /** The ids of the suggestion or the comments that hold the caret. */
  readonly around: readonly string[]
}

export interface DocumentSurface {
  readonly editor: LexicalEditor
  readonly text: DocumentText
  readonly state: ReadableStore<SurfaceSnapshot>
  /** The text of the document goes into this element. */
  attach(root: HTMLElement | null): void
  setMode(mode: DocumentMode): void
  /** While somebody else writes, the person cannot. */
  setLocked(isLocked: boolean): void
  undo(): void
  redo(): void
  toggleFormat(format: TextFormatType): void
  setBlock(block: BlockType): void
  setLink(address: string | null): void
  settle(isAccepted: boolean, suggestionId?: string): void
  addComment(): { readonly id: string; readonly quote: string } | null
  removeComment(id: string): void
  clearHistory(): void
  close(): void
}

export interface SurfaceOptions {
  readonly markdown: string
  readonly author: string
  /** The person has changed something. */
  readonly onChange: () => void
}

const theme = {
  root: 'doc-editor',
  text: { italic: 'doc-editor-italic', strikethrough: 'doc-editor-strike', code: 'doc-editor-inline-code' },
  code: 'doc-editor-code',
  list: {
    checklist: 'doc-editor-checklist',
    listitemChecked: 'doc-editor-checked',
    listitemUnchecked: 'doc-editor-unchecked',
    nested: { listitem: 'doc-editor-nested' },
  },
}

/** The whole text of a long document would take too long at every letter. */
const $isEmpty = () => $getRoot().getChildrenSize() <= 1 && $getRoot().getTextContent() === ''

/** The text of a document and everything that can be done to it, without any of the controls around it. */
export function createDocumentSurface({ markdown, author, onChange }: SurfaceOptions): DocumentSurface {
  const editor = createEditor({
    namespace: 'QuillmarDoc',
    nodes: documentNodes,
    theme,
    dom: layoutBeforeSelection,
    editable: false,
    onError(error) {
      throw error
    },
  })
  trustBlocks(editor)
  const text = createDocumentText(editor)
  const state = createSnapshotStore<SurfaceSnapshot>({
    isReady: false,
    isEmpty: false,
    controls: { canUndo: false, canRedo: false, block: 'paragraph', formats: [], isLink: false, hasSelection: false },
    suggestions: [],
    anchors: new Map(),
    around: [],
  })
  const change = (next: Partial<SurfaceSnapshot>) => {
    const current = state.getSnapshot()
    const changed = Object.entries(next).filter(
      ([name, value]) => !dequal(current[name as keyof SurfaceSnapshot], value),
    )
    if (changed.length > 0) state.set({ ...current, ...Object.fromEntries(changed) })
  }

  let mode: DocumentMode = 'viewing'
  let leaveMode = () => {}
  let isLocked = false
  /** The cards beside a long text come when all of it is there, not again with every part. */
  let isReadingOn = false
  let isClosed = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const suggestions = followNodes(editor, SuggestionNode)
  const marks = followNodes(editor, MarkNode)

  const changeControls = (next: Partial<SurfaceControls>) =>
    change({ controls: { ...state.getSnapshot().controls, ...next } })
  /** Only those that differ are new. */
  const $readSuggestions = () => {
    const known = new Map(state.getSnapshot().suggestions.map((each) => [each.id, each]))
    return $summarize(suggestions.$read()).map((each) => {
      const old = known.get(each.id)
      return old && dequal(old, each) ? old : each
    })
  }

  const $readNotes = () => ({
    ...(suggestions.isStale() && { suggestions: $readSuggestions() }),
    ...(marks.isStale() && { anchors: $anchorsOf(marks.$read()) }),
  })

  function $readSelection(): Pick<SurfaceSnapshot, 'controls' | 'around'> {
    const { controls } = state.getSnapshot()
    const selection = $getSelection()
    if (!$isRangeSelection(selection)) return { controls: { ...controls, hasSelection: false }, around: [] }
    const node = selection.anchor.getNode()
    const suggestion = $suggestionAround(node)
    return {
      controls: {
        ...controls,
        block: $blockType(selection),
        formats: textFormats.filter((format) => selection.hasFormat(format)),
        isLink: $isInLink(node) || $isInLink(selection.focus.getNode()),
        hasSelection: !selection.isCollapsed(),
      },
      around: suggestion ? [suggestion.getSuggestionId()] : $commentsAround(node),
    }
  }

  const stop = mergeRegister(
    registerRichText(editor),
    registerUndoSteps(editor),
    registerList(editor),
    registerListNumbers(editor),
    registerTripleClick(editor),
    registerNestedElementResolver(
      editor,
      MarkNode,
      (from) => $createMarkNode(from.getIDs()),
      (from, to) => {
        for (const id of from.getIDs()) to.addID(id)
      },
    ),
    // The toolkit leaves the element behind when its text is selected from the end and deleted.
    ...[LinkNode, MarkNode, SuggestionNode].map((kind) =>
      editor.registerNodeTransform<ElementNode>(kind, (node) => {
        if (node.isEmpty()) node.remove()
      }),
    ),
    editor.registerEditableListener((isEditable) => {
      const root = editor.getRootElement()
      if (root) root.contentEditable = String(isEditable)
    }),
    suggestions.stop,
    marks.stop,
    editor.registerCommand(
      CAN_UNDO_COMMAND,
      (canUndo) => {
        changeControls({ canUndo })
        return false
      },
      COMMAND_PRIORITY_LOW,
    ),
    editor.registerCommand(
      CAN_REDO_COMMAND,
      (canRedo) => {
        changeControls({ canRedo })
        return false
      },
      COMMAND_PRIORITY_LOW,
    ),
    // The editor would let go of the focus, and the next letters would go nowhere.
    editor.registerCommand(KEY_ESCAPE_COMMAND, () => true, COMMAND_PRIORITY_LOW),
    editor.registerUpdateListener(({ editorState, dirtyElements, dirtyLeaves, tags }) => {
      editorState.read(() => change({ ...$readSelection(), isEmpty: $isEmpty(), ...(!isReadingOn && $readNotes()) }), {
        editor,
      })
      const isEdit = dirtyElements.size > 0 || dirtyLeaves.size > 0 || tags.has('historic')
      if (isEdit && state.getSnapshot().isReady && !tags.has(agentReplayTag)) onChange()
    }),
  )

  function enterMode(): void {
    leaveMode()
    leaveMode = () => {}
    const isEditable = mode !== 'viewing' && !isLocked && !isClosed && state.getSnapshot().isReady
    editor.setEditable(isEditable)
    if (!isEditable) return
    if (mode === 'suggesting') leaveMode = registerSuggestingMode(editor, author)
    if (mode === 'editing')
      leaveMode = mergeRegister(
        registerCheckList(editor),
        registerTabKey(editor),
        registerPastedContent(editor),
        registerMarkdownShortcuts(editor, [typedChecklist, ...markdownTransformers]),
        editor.registerCommand(
          COMPOSITION_START_COMMAND,
          () => {
            $placeComposition()
            return false
          },
          COMMAND_PRIORITY_CRITICAL,
        ),
      )
  }

  // The text can be read at once. It can be written when all of it is there.
  const readOn = text.open(markdown)
  const goOn = () => {
    isReadingOn = true
    if (readOn()) timer = setTimeout(goOn)
    else {
      isReadingOn = false
      editor.read(() => change({ isReady: true, ...$readNotes() }))
      editor.dispatchCommand(CLEAR_HISTORY_COMMAND, undefined)
      putNodesInOrder(editor)
      enterMode()
    }
  }
  timer = setTimeout(goOn)

  return {
    editor,
    text,
    state,
    attach(root) {
      if (root) Object.assign(root, ownCaret).contentEditable = String(editor.isEditable())
      editor.setRootElement(root)
    },
    setMode(next) {
      mode = next
      enterMode()
    },
    setLocked(next) {
      isLocked = next
      enterMode()
    },
    undo: () => editor.dispatchCommand(UNDO_COMMAND, undefined),
    redo: () => editor.dispatchCommand(REDO_COMMAND, undefined),
    toggleFormat: (format) => editor.dispatchCommand(FORMAT_TEXT_COMMAND, format),
    setBlock: (block) => editor.update(() => $setBlock(block)),
    setLink: (address) => editor.update(() => $setLink(address)),
    // Where only text goes, the history would take it for no change and undo it with the one before.
    settle: (isAccepted, id) => editor.update(() => $settleSuggestions(isAccepted, id), { tag: HISTORY_PUSH_TAG }),
    addComment() {
      let added: ReturnType<typeof $addAnchor> = null
      editor.update(() => void (added = $addAnchor()), { discrete: true })
      return added
    },
    removeComment: (id) => editor.update(() => $removeAnchor(id)),
    clearHistory: () => editor.dispatchCommand(CLEAR_HISTORY_COMMAND, undefined),
    close() {
      isClosed = true
      clearTimeout(timer)
      leaveMode()
      stop()
      editor.setRootElement(null)
    },
  }
}
