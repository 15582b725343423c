import { createHeadlessEditor } from '@lexical/headless'
import {
  $getRoot,
  $parseSerializedNode,
  $setSelection,
  HISTORY_MERGE_TAG,
  type LexicalEditor,
  type LexicalNode,
  type SerializedLexicalNode,
  type UpdateTag,
} from 'lexical'
import { createDocumentText, type DocumentText } from '../markup/document-text.ts'
import { documentNodes } from '../markup/node-set.ts'
import { commonPrefix, diffBlocks, type SerializedPiece, textOfPiece, truncatePiece } from './block-diff.ts'

export const agentReplayTag = 'agent-replay'
const tags: readonly UpdateTag[] = [HISTORY_MERGE_TAG, agentReplayTag]

/** Where the agent writes, measured from the corner of the editor. */
export interface CursorPosition {
  readonly left: number
  readonly top: number
  readonly height: number
}

export interface ReplayOptions {
  readonly editor: LexicalEditor
  readonly text: DocumentText
  readonly markdown: string
  readonly signal: AbortSignal
  /** Shows the new text at once. */
  readonly isInstant: boolean
  readonly onCursor: (position: CursorPosition | null) => void
}

const maxDuration = 6000
const frameDuration = 16
const framesPerCharacter = 1.2
const unknownHeight = 20
/** A window that nobody sees draws no frames. */
const longestFrame = 500

const nextFrame = () =>
  new Promise<boolean>((resolve) => {
    const timer = setTimeout(() => resolve(false), longestFrame)
    requestAnimationFrame(() => {
      clearTimeout(timer)
      resolve(true)
    })
  })

const blocksOf = (editor: LexicalEditor) =>
  editor.getEditorState().toJSON().root.children as unknown as readonly SerializedPiece[]

function blocksOfText(markdown: string): readonly SerializedPiece[] {
  const editor = createHeadlessEditor({
    nodes: documentNodes,
    onError(error) {
      throw error
    },
  })
  createDocumentText(editor).load(markdown)
  return blocksOf(editor)
}

/** The end of the last text in an element. */
function endOfText(element: HTMLElement, root: HTMLElement): CursorPosition {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  let last: Node | null = null
  while (walker.nextNode()) last = walker.currentNode
  const range = document.createRange()
  range.selectNodeContents(last ?? element)
  range.collapse(false)
  const place = range.getClientRects()[0] ?? element.getBoundingClientRect()
  const corner = root.getBoundingClientRect()
  return { left: place.left - corner.left, top: place.top - corner.top, height: last ? place.height : unknownHeight }
}

class Unseen extends Error {}

/** Writes the agent's new text as if it were typed. In the end the text is exactly the new one, whatever happened. */
export async function replayAgentEdit(options: ReplayOptions): Promise<readonly number[]> {
  const { editor, text, markdown, signal, isInstant, onCursor } = options
  const changed: number[] = []
  let lastFrame = performance.now()
  /** More than one when frames take longer than they should, so that the whole takes no longer. */
  let pace = 1
  const blockAt = (index: number): LexicalNode | null => $getRoot().getChildAtIndex(index)
  const update = (change: () => void) =>
    editor.update(
      () => {
        $setSelection(null)
        change()
      },
      { discrete: true, tag: [...tags] },
    )
  const elementAt = (index: number) => {
    const key = editor.read(() => blockAt(index)?.getKey())
    return key === undefined ? null : editor.getElementByKey(key)
  }

  async function show(index: number, piece: SerializedPiece, length: number): Promise<void> {
    update(() => {
      const block = $parseSerializedNode(truncatePiece(piece, length) as unknown as SerializedLexicalNode)
      blockAt(index)?.replace(block)
    })
    const [root, element] = [editor.getRootElement(), elementAt(index)]
    if (root && element) onCursor(endOfText(element, root))
    if (!isInstant && !(await nextFrame())) throw new Unseen()
    const now = performance.now()
    pace = Math.max(1, (now - lastFrame) / frameDuration)
    lastFrame = now
    if (signal.aborted) throw new Error('Replay stopped')
  }

  async function play(): Promise<void> {
    const changes = diffBlocks(blocksOf(editor), blocksOfText(markdown))
    const lengthOf = (piece: SerializedPiece) => textOfPiece(piece).length
    const total = changes.reduce((sum, change) => {
      if (change.type === 'insert') return sum + lengthOf(change.next)
      if (change.type === 'keep') return sum
      return sum + lengthOf(change.old) + (change.type === 'modify' ? lengthOf(change.next) : 0)
    }, 0)
    const frames = Math.max(1, Math.min(total * framesPerCharacter, maxDuration / frameDuration))
    const step = Math.max(1, Math.ceil(total / frames))
    const type = async (index: number, piece: SerializedPiece, from: number) => {
      const end = lengthOf(piece)
      for (let length = from; length < end; length += Math.round(step * pace)) await show(index, piece, length)
      await show(index, piece, end)
    }
    const erase = async (index: number, piece: SerializedPiece, to: number) => {
      for (let length = lengthOf(piece); length > to; length -= Math.round(2 * step * pace))
        await show(index, piece, length)
    }

    let index = 0
    lastFrame = performance.now()
    for (const change of changes) {
      if (change.type === 'keep') {
        index++
        continue
      }
      elementAt(index)?.scrollIntoView({ block: 'nearest', behavior: isInstant ? 'instant' : 'smooth' })
      if (change.type === 'delete') {
        if (!isInstant) await erase(index, change.old, 0)
        update(() => blockAt(index)?.remove())
        continue
      }
      changed.push(index)
      if (change.type === 'insert') {
        update(() => {
          const block = $parseSerializedNode(truncatePiece(change.next, 0) as unknown as SerializedLexicalNode)
          const before = blockAt(index)
          if (before) before.insertBefore(block)
          else $getRoot().append(block)
        })
        await type(index, change.next, isInstant ? lengthOf(change.next) : 0)
      } else {
        const prefix = commonPrefix(textOfPiece(change.old), textOfPiece(change.next))
        if (!isInstant) await erase(index, change.old, prefix)
        await type(index, change.next, isInstant ? lengthOf(change.next) : prefix)
      }
      index++
    }
  }

  try {
    await play()
  } catch (error) {
    // Whatever the show could not do, the text below does.
    if (signal.aborted) throw error
  } finally {
    onCursor(null)
    text.load(markdown, tags)
  }
  return changed
}
