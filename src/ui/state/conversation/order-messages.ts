import type { ConversationMessage } from '#shared/records/message.ts'
import { timeAnchor } from './messages.ts'

export type OrderMessages = <Message extends ConversationMessage>(
  base: readonly Message[],
  clientOnly: readonly Message[],
) => readonly Message[]

/**
 * Places messages that exist only on this client among the service's. Each remembers the row before it, so that it
 * stays where it is while the conversation grows. `isInBase` spares a search, where the caller knows.
 */
export function orderMessages(isInBase?: (id: string) => boolean): OrderMessages {
  /** The id of the row before; '' at the start, null for no particular place. */
  let anchors = new Map<string, string | null>()
  let previous: readonly ConversationMessage[] = []

  return <Message extends ConversationMessage>(base: readonly Message[], clientOnly: readonly Message[]) => {
    if (clientOnly.length === 0) {
      if (anchors.size > 0) anchors = new Map()
      previous = base
      return base
    }
    let result = base
    const isPlaced = isInBase ?? ((id: string) => base.some((message) => message.id === id))
    const pending = new Map(clientOnly.filter(({ id }) => !isPlaced(id)).map((message) => [message.id, message]))

    const indexAfter = (anchor: string | null | undefined): number | null => {
      if (anchor === '') return 0
      const index = anchor ? result.findLastIndex(({ id }) => id === anchor) : -1
      return index < 0 ? null : index + 1
    }
    const place = (message: Message): void => {
      if (!pending.delete(message.id)) return
      const anchor = anchors.get(message.id)
      const followed = anchor ? pending.get(anchor) : undefined
      if (followed) place(followed)
      const index = indexAfter(anchor) ?? indexAfter(timeAnchor(message, result)) ?? result.length
      result = result.toSpliced(index, 0, message)
    }
    const firstAnchor = (message: Message): string | null => {
      const isOther = ({ id, run_id }: ConversationMessage): boolean => id !== message.id && run_id === message.run_id
      const ofRun =
        message.role === 'assistant' && message.run_id
          ? (base.findLast(isOther) ??
            clientOnly.findLast((other) => other.role === 'user' && isOther(other)) ??
            previous.findLast(isOther))
          : undefined
      return ofRun?.id ?? timeAnchor(message, result) ?? result.at(-1)?.id ?? null
    }

    for (const message of clientOnly) if (anchors.has(message.id)) place(message)
    for (const message of clientOnly) {
      if (!pending.has(message.id)) continue
      anchors.set(message.id, firstAnchor(message))
      place(message)
    }

    anchors = new Map(
      clientOnly.map(({ id, created_at }) => {
        const index = result.findLastIndex((message) => message.id === id)
        return [id, result[index - 1]?.id ?? (created_at ? '' : null)]
      }),
    )
    previous = result
    return result
  }
}
