import type { ConversationClient } from './types.ts'

/**
 * Tells when a message that waits may have arrived: the agent has begun or ended something, or the line is back. Whoever
 * waits for it then asks at once.
 */
export function deliveryNews(
  client: Pick<ConversationClient, 'getControlSnapshot' | 'subscribeCheckpoints'>,
): (listener: () => void) => () => void {
  const read = () => {
    const { connection, conversation } = client.getControlSnapshot()
    return connection === 'connected' ? `${conversation.run?.run_id} ${conversation.run?.status}` : null
  }
  return (listener) => {
    let last = read()
    return client.subscribeCheckpoints(() => {
      const next = read()
      if (next === last) return
      last = next
      if (next !== null) listener()
    })
  }
}
