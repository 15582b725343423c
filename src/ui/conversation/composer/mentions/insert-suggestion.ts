import { $createTextNode, $getNodeByKey, $getSelection, $isRangeSelection, $isTextNode, type TextNode } from 'lexical'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'
import { $createMentionNode } from './mention-node.tsx'
import { $pointAt } from './sync-rules.ts'
import { type MentionTrigger, parseTrigger, type TriggerPrefix, type TriggerRules } from './trigger.ts'

interface TriggerPlace {
  readonly node: TextNode
  readonly trigger: MentionTrigger
  /** Where the node's text begins in the whole text, in which the trigger's places count. */
  readonly offset: number
}

/** The trigger at the caret. It lies in one piece of text, so a chip before the caret is none. */
export function $findTrigger(rules: TriggerRules): TriggerPlace | null {
  const selection = $getSelection()
  if (!$isRangeSelection(selection) || !selection.isCollapsed()) return null
  const node = selection.anchor.getNode()
  // Most letters begin nothing, and to read what stands before them takes time in a long text.
  if (!$isTextNode(node) || !parseTrigger(node.getTextContent(), selection.anchor.offset, rules)) return null
  const before = node.getPreviousSiblings().map((sibling) => sibling.getTextContent())
  const offset = before.join('').length
  const text = before.join('') + node.getTextContent()
  const trigger = parseTrigger(text, offset + selection.anchor.offset, rules)
  return trigger && trigger.start >= offset ? { node, trigger, offset } : null
}

/**
 * Puts the chosen suggestion in place of the trigger at the caret, and the caret behind the blank that follows. False
 * where there is none.
 */
export function $insertSuggestion(suggestion: ComposerSuggestion, prefix: TriggerPrefix, rules: TriggerRules): boolean {
  const place = $findTrigger(rules)
  if (place?.trigger.prefix !== prefix) return false
  const { node, trigger, offset } = place
  const start = trigger.start - offset
  const [first, second] = node.splitText(start, trigger.end - offset)
  const written = start === 0 ? first : second
  const record = suggestion.agent ?? suggestion.integration
  // Only a blank parts a name from the words before it for whoever reads the message. Chips bring their own.
  const blankBefore = /\S$/.test(node.getTextContent().slice(0, start)) ? ' ' : ''
  const inserted = record ? $createMentionNode(record) : $createTextNode(blankBefore + prefix + suggestion.name)
  written?.replace(inserted)
  const next = inserted.getNextSibling()
  if ($isTextNode(next) && /^\s/.test(next.getTextContent())) next.select(1, 1)
  else {
    const blank = $createTextNode(' ')
    inserted.insertAfter(blank)
    blank.select(1, 1)
  }
  return true
}

/** Writes a name out, so that it becomes a chip, while the caret is elsewhere. One that has changed stays as it is. */
export function $completeName({ prefix, query, ...place }: MentionTrigger, { name }: ComposerSuggestion): void {
  const [key, end] = $pointAt(place.end)
  const node = $getNodeByKey(key)
  const start = end - (place.end - place.start)
  if (!$isTextNode(node) || start < 0) return
  if (node.getTextContent().slice(start, end).toLowerCase() !== prefix + query) return
  // In a piece of its own, it leaves a caret behind it in its place.
  node.splitText(start, end)[start === 0 ? 0 : 1]?.setTextContent(prefix + name)
}
