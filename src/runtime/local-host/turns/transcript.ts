import type { LocalAsset, LocalImportedMessage } from '#shared/local-agents/records.ts'
import type { StoredConversation } from '../storage/conversations.ts'
import type { TurnStore } from '../storage/turns.ts'

/**
 * What was said in a conversation before one of its turns, the oldest first. With less room, only its end. `pathOf`: for
 * whoever can open the files that were sent.
 */
export function transcriptOf(
  { id, imported }: StoredConversation,
  turns: TurnStore,
  room = Infinity,
  before?: number,
  pathOf?: (asset: LocalAsset) => string,
): LocalImportedMessage[] {
  const newestFirst: LocalImportedMessage[] = []
  let length = 0
  function take(message: LocalImportedMessage): boolean {
    length += message.text.length
    if (length > room) return false
    if (message.text) newestFirst.push(message)
    return true
  }
  for (const { text, attachments, reply } of turns.answeredBefore(id, before)) {
    const files = pathOf ? attachments.map((asset) => `Attached file: ${pathOf(asset)}`) : []
    const said = [text, ...files].filter(Boolean).join('\n\n')
    if (!take({ role: 'assistant', text: reply }) || !take({ role: 'user', text: said })) {
      return newestFirst.toReversed()
    }
  }
  for (const message of imported.toReversed()) if (!take(message)) break
  return newestFirst.toReversed()
}
