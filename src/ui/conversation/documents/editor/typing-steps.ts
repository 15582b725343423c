import {
  $addUpdateTag,
  $getSelection,
  $isRangeSelection,
  $onUpdate,
  HISTORY_MERGE_TAG,
  type LexicalEditor,
} from 'lexical'
import { $offsetIn } from '../replay/caret-place.ts'
import { $blockOf } from './suggest-changes.ts'

/** Letters with shorter pauses between them are undone together. */
export const stepPauseMs = 1000

/** Not by its node: the browser takes the end of one for the start of the next. */
const $caret = (): string | null => {
  const selection = $getSelection()
  if (!$isRangeSelection(selection) || !selection.isCollapsed()) return null
  const block = $blockOf(selection.anchor.getNode())
  return block && `${block.getKey()}:${$offsetIn(block, selection.anchor)}`
}

/** Joins changes of one kind that follow each other, which the history can't tell by the nodes that they make. */
export function createTypingSteps(editor: LexicalEditor) {
  let last: { readonly kind: string; readonly caret: string | null; readonly time: number } | null = null
  return {
    $join(kind: string): void {
      const [caret, time] = [$caret(), performance.now()]
      const isNext = last?.kind === kind && caret !== null && last.caret === caret && time < last.time + stepPauseMs
      if (isNext) $addUpdateTag(HISTORY_MERGE_TAG)
      $onUpdate(() => (last = { kind, caret: editor.read($caret), time }))
    },
    end(): void {
      last = null
    },
  }
}
