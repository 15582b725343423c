import { changedRange, keepIfSame } from '#ui/state/conversation/lists.ts'
import type { ConversationView } from '#ui/state/conversation/types.ts'
import { hasOnlyNewText } from './row-memo.ts'

function hasOnlyGrown(before: ConversationView, after: ConversationView): boolean {
  if (keepIfSame(before, { ...after, messages: before.messages }) !== before) return false
  const { start, endBefore, endAfter } = changedRange(before.messages, after.messages)
  if (endBefore !== endAfter) return false
  return before.messages
    .slice(start, endBefore)
    .every((message, index) => message.streaming && hasOnlyNewText(message, after.messages[start + index]!))
}

/**
 * Reads a view that stays the same while a streaming message gets no more than new text. Its row follows that text by
 * itself, so nothing around it has to render at each step.
 */
export function createSteadyView(read: () => ConversationView): () => ConversationView {
  let latest = read()
  let steady = latest
  return () => {
    const next = read()
    if (next !== latest && !hasOnlyGrown(steady, next)) steady = next
    latest = next
    return steady
  }
}
