import {
  $getRoot,
  $getSelection,
  $isElementNode,
  $isLineBreakNode,
  $isRangeSelection,
  $isTextNode,
  type ElementNode,
  type LexicalEditor,
  type LexicalNode,
  type PointType,
  SKIP_SCROLL_INTO_VIEW_TAG,
} from 'lexical'
import { commonPrefix, diffBlocks } from './block-diff.ts'

/** Counted in letters, since no node outlives a replay. */
interface CaretPlace {
  readonly line: number
  readonly offset: number
}

const isBlock = (node: LexicalNode) => $isElementNode(node) && !node.isInline()

/** The blocks that hold text themselves: of a list its items. */
const $linesOf = (node: ElementNode): ElementNode[] =>
  node.getChildren().some(isBlock) ? node.getChildren().filter($isElementNode).flatMap($linesOf) : [node]

const $leavesOf = (node: LexicalNode): LexicalNode[] =>
  $isElementNode(node) ? node.getChildren().flatMap($leavesOf) : [node]

const $textOf = (line: ElementNode) =>
  $leavesOf(line)
    .map((leaf) => leaf.getTextContent())
    .join('')

/** How many letters of a line stand before a point in it. */
export function $offsetIn(line: ElementNode, point: PointType): number {
  const node = point.getNode()
  const next = $isElementNode(node) ? node.getChildAtIndex(point.offset) : node
  const leaves = $leavesOf(line)
  const end = leaves.findIndex((leaf) => next && (next.is(leaf) || next.isParentOf(leaf)))
  const before = leaves.slice(0, end === -1 ? undefined : end)
  const start = before.reduce((sum, leaf) => sum + leaf.getTextContentSize(), 0)
  return point.type === 'text' ? start + point.offset : start
}

function $placeOf(point: PointType, lines: readonly ElementNode[]): CaretPlace | null {
  const node = point.getNode()
  const line = lines.findIndex((each) => each.is(node) || each.isParentOf(node))
  return line === -1 ? null : { line, offset: $offsetIn(lines[line]!, point) }
}

/** The same place in the new text. Where its line has gone, the nearest one. */
function followPlace({ line, offset }: CaretPlace, before: readonly string[], after: readonly string[]): CaretPlace {
  const pieces = (lines: readonly string[]) => lines.map((text) => ({ type: 'line', text }))
  let [old, next] = [0, 0]
  for (const change of diffBlocks(pieces(before), pieces(after))) {
    if (change.type !== 'insert' && old++ === line) {
      if (change.type === 'delete') break
      const [oldText, text] = [before[line]!, after[next]!]
      const behind = oldText.slice(offset)
      const isMoved = offset > commonPrefix(oldText, text) && text.endsWith(behind)
      return { line: next, offset: isMoved ? text.length - behind.length : Math.min(offset, text.length) }
    }
    if (change.type !== 'delete') next++
  }
  return next < after.length ? { line: next, offset: 0 } : { line: after.length - 1, offset: Infinity }
}

function $select(line: ElementNode, offset: number): void {
  let left = offset
  for (const leaf of $leavesOf(line)) {
    const size = leaf.getTextContentSize()
    if ($isTextNode(leaf) && left <= size) return void leaf.select(left, left)
    if ($isLineBreakNode(leaf) && left === 0) return void leaf.selectPrevious()
    left -= size
  }
  line.selectEnd()
}

/** Remembers where the person writes. The function puts the caret back there, however the text has changed since. */
export function rememberCaret(editor: LexicalEditor): () => void {
  const remembered = editor.read(() => {
    const selection = $getSelection()
    const lines = $linesOf($getRoot())
    const place = $isRangeSelection(selection) ? $placeOf(selection.focus, lines) : null
    return place && { place, before: lines.map($textOf) }
  })
  return () => {
    const root = editor.getRootElement()
    // Who writes elsewhere by now stays there.
    if (!remembered || !root || document.activeElement !== root) return
    editor.update(
      () => {
        const lines = $linesOf($getRoot())
        const { line, offset } = followPlace(remembered.place, remembered.before, lines.map($textOf))
        const target = lines[line]
        if (target) $select(target, offset)
      },
      { discrete: true, tag: SKIP_SCROLL_INTO_VIEW_TAG },
    )
  }
}
