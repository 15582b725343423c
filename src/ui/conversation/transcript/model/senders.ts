import type { ConversationMessage, MessageSender } from '#shared/records/message.ts'

/** The signed-in person. */
export interface Viewer {
  readonly id: string
  readonly name: string
  readonly avatar_url?: string | null
}

type Message = Pick<ConversationMessage, 'id' | 'role' | 'sender' | 'relay_source' | 'thread_messages'>

/** The person has just sent it, and the service has not confirmed it. */
export const isOptimistic = ({ id }: Pick<Message, 'id'>) => id.startsWith('optimistic:')

export function senderOf(message: Message, viewer: Viewer | null | undefined): MessageSender | null {
  return message.sender ?? (isOptimistic(message) ? (viewer ?? null) : null)
}

/** Somebody else wrote it, or it came through a program on somebody's computer. */
export function isIncoming(message: Message, viewer: Viewer | null | undefined): boolean {
  if (message.role !== 'user') return false
  if (message.relay_source) return true
  const sender = senderOf(message, viewer)
  return Boolean(viewer && sender && sender.id !== viewer.id)
}

/** Stands at the agent's side, under its name. */
export function isAgentSide({ role, thread_messages }: Message): boolean {
  return role !== 'user' || thread_messages !== undefined
}

export function isRepeatedSender(
  message: Message,
  previous: Message | undefined,
  viewer: Viewer | null | undefined,
): boolean {
  if (message.role !== 'user' || previous?.role !== 'user') return false
  const sender = senderOf(message, viewer)
  // The name of the device stands beside the sender's.
  const isSameWay = message.relay_source?.device_name === previous.relay_source?.device_name
  return sender !== null && isSameWay && sender.id === senderOf(previous, viewer)?.id
}
