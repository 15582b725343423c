import {
  $createParagraphNode,
  $createRangeSelection,
  $getNodeByKey,
  $getRoot,
  $getSelection,
  $hasUpdateTag,
  $isRangeSelection,
  $isTextNode,
  $nodesOfType,
  $setSelection,
  $createTextNode,
  BEFORE_INPUT_COMMAND,
  COMMAND_PRIORITY_HIGH,
  COMMAND_PRIORITY_LOW,
  type ElementNode,
  HISTORY_MERGE_TAG,
  KEY_ENTER_COMMAND,
  type LexicalEditor,
  mergeRegister,
  type NodeKey,
  PASTE_COMMAND,
  PASTE_TAG,
  SKIP_SELECTION_FOCUS_TAG,
  TextNode,
} from 'lexical'
import { findLocalAgentMentions } from '#shared/local-agents/mentions.ts'
import type { ReadableStore } from '#shared/snapshot-store.ts'
import type { PasteEvent, TextRange } from '../composer-field.ts'
import type { MentionRecord } from './mention-mark.tsx'
import { $createMentionNode, $isMentionNode, $renewMention, MentionNode } from './mention-node.tsx'
import { type EchoGuard, findMentions, padInsertion } from './mention-text.ts'

/** Everybody who can be shown as a chip, by slug. */
export type KnownMentions = ReadableStore<ReadonlyMap<string, MentionRecord>>

export interface SyncRules {
  readonly known: KnownMentions
  /** Only agents of this computer are mentioned. */
  readonly isLocal: boolean
  readonly guard: EchoGuard
  readonly onText: (text: string) => void
  /** May take the paste for itself by preventing its default. */
  readonly onPaste: (event: PasteEvent) => void
}

/** For updates that the person did not make: no undo step, and the focus stays where it is. */
const quietTags = [HISTORY_MERGE_TAG, SKIP_SELECTION_FOCUS_TAG]

export function $setText(text: string): void {
  const paragraph = $createParagraphNode()
  $getRoot().clear().append(paragraph)
  paragraph.select().insertRawText(text)
}

/** Where a place in the text lies among the pieces that it is made of. */
export function $pointAt(place: number): [key: NodeKey, offset: number, type: 'text' | 'element'] {
  const paragraph = $getRoot().getFirstChildOrThrow() as ElementNode
  let rest = place
  for (const [index, node] of paragraph.getChildren().entries()) {
    const size = node.getTextContentSize()
    if ($isTextNode(node) && rest <= size) return [node.getKey(), rest, 'text']
    if (rest < size) return [paragraph.getKey(), index, 'element']
    rest -= size
  }
  return [paragraph.getKey(), paragraph.getChildrenSize(), 'element']
}

/** The place of the caret in the text. It stays the same when a name before it becomes a chip. */
export function $caretPlace(): number | null {
  const selection = $getSelection()
  if (!$isRangeSelection(selection) || !selection.isCollapsed()) return null
  const { offset } = selection.anchor
  const node = selection.anchor.getNode()
  const before = $isTextNode(node) ? node.getPreviousSiblings() : (node as ElementNode).getChildren().slice(0, offset)
  return before.reduce((size, each) => size + each.getTextContentSize(), $isTextNode(node) ? offset : 0)
}

export function $selectText([start, end]: TextRange): void {
  const selection = $createRangeSelection()
  selection.anchor.set(...$pointAt(start))
  selection.focus.set(...$pointAt(end))
  $setSelection(selection)
}

/** Shows a text that came from outside. Like a pasted one, nobody is still writing it. */
export function replaceText(editor: LexicalEditor, text: string): void {
  const hasFocus = editor.getRootElement()?.contains(document.activeElement)
  editor.update(
    () => {
      $setText(text)
      if (!hasFocus) $setSelection(null)
    },
    { tag: [...quietTags, PASTE_TAG] },
  )
}

function $caretIn(node: TextNode): number | undefined {
  const selection = $getSelection()
  const isThere = $isRangeSelection(selection) && selection.isCollapsed() && selection.anchor.key === node.getKey()
  return isThere ? selection.anchor.offset : undefined
}

function $separateMentions(node: MentionNode): void {
  if ($isMentionNode(node.getNextSibling())) node.insertAfter($createTextNode(' '))
}

function $padText(node: TextNode, isLocal: boolean): void {
  const text = node.getTextContent()
  const afterChip = $isMentionNode(node.getPreviousSibling())
  const padded = padInsertion(text, afterChip, $isMentionNode(node.getNextSibling()), isLocal)
  if (padded.text === text) return
  const caret = $caretIn(node)
  node.setTextContent(padded.text)
  // At the start, the person has just deleted the blank. The next press shall reach the chip.
  const moved = caret && caret + padded.leading
  if (moved !== undefined) node.select(moved, moved)
}

/** Keeps the editor's text and the owner's text the same, and turns mentions of known agents into chips. */
export function registerSyncRules(editor: LexicalEditor, rules: SyncRules): () => void {
  const { known, isLocal, guard, onText, onPaste } = rules
  const find = isLocal ? findLocalAgentMentions : findMentions
  /** Texts that nobody is writing, since they came as a whole. */
  let wholeTexts = new Map<NodeKey, string>()
  let unfinished: NodeKey | null = null

  const noteWholeTexts = () => {
    wholeTexts = editor.read(
      'latest',
      () =>
        new Map(
          $getRoot()
            .getAllTextNodes()
            .map((node) => [node.getKey(), node.getTextContent()]),
        ),
    )
  }

  const $replaceMention = (node: TextNode) => {
    const text = node.getTextContent()
    const isWhole = $hasUpdateTag(PASTE_TAG) || wholeTexts.get(node.getKey()) === text
    const isKnown = ({ slug }: { slug: string }) => known.getSnapshot().has(slug)
    const mention = find(text, isWhole ? undefined : $caretIn(node)).find(isKnown)
    if (!mention) {
      if (find(text).some(isKnown)) unfinished = node.getKey()
      return
    }
    const [first, second] = node.splitText(mention.start, mention.end)
    const written = mention.start === 0 ? first : second
    const chip = $createMentionNode(known.getSnapshot().get(mention.slug)!)
    const points = $getSelection()?.getStartEndPoints()
    if (points?.some(({ offset }) => offset === 0)) {
      // The caret may stand before the name. To replace that would put it behind.
      written?.insertAfter(chip)
      written?.remove()
    } else written?.replace(chip)
  }

  noteWholeTexts()
  return mergeRegister(
    editor.registerCommand(KEY_ENTER_COMMAND, () => editor.isComposing(), COMMAND_PRIORITY_HIGH),
    editor.registerCommand(
      KEY_ENTER_COMMAND,
      (event) => {
        if (!event || event.shiftKey) return false
        event.preventDefault()
        return true
      },
      COMMAND_PRIORITY_LOW,
    ),
    editor.registerCommand(
      BEFORE_INPUT_COMMAND,
      (event) => {
        // Dictation brings several lines at once. Left to the browser, only the first would reach the editor.
        if (event.inputType !== 'insertText' || !event.data?.includes('\n')) return false
        event.preventDefault()
        $getSelection()?.insertRawText(event.data)
        return true
      },
      COMMAND_PRIORITY_HIGH,
    ),
    editor.registerCommand(
      PASTE_COMMAND,
      (event) => {
        if (!(event instanceof ClipboardEvent) || !event.clipboardData) return false
        onPaste(event)
        return event.defaultPrevented
      },
      COMMAND_PRIORITY_LOW,
    ),
    editor.registerNodeTransform(MentionNode, $separateMentions),
    editor.registerNodeTransform(TextNode, (node) => {
      // An input method loses its place when the text under it changes.
      if (editor.isComposing() || !node.isSimpleText()) return
      $padText(node, isLocal)
      $replaceMention(node)
    }),
    editor.registerUpdateListener(({ editorState, dirtyElements, dirtyLeaves, tags }) => {
      if (tags.has(PASTE_TAG)) noteWholeTexts()
      if (dirtyElements.size > 0 || dirtyLeaves.size > 0) {
        const text = editorState.read(() => $getRoot().getTextContent())
        if (guard.edited(text)) onText(text)
      } else if (unfinished) {
        // The caret has moved, perhaps out of a mention.
        const key = unfinished
        unfinished = null
        editor.update(() => $getNodeByKey(key)?.markDirty(), { tag: quietTags })
      }
    }),
    known.subscribe(() =>
      editor.update(
        () => {
          for (const node of $nodesOfType(MentionNode)) $renewMention(node, known.getSnapshot())
          for (const node of $getRoot().getAllTextNodes()) node.markDirty()
        },
        { tag: quietTags },
      ),
    ),
  )
}
