import type { ConversationClient, ConversationView } from './types.ts'

/** Publishes the conversation with its whole texts, now and after every change but the steps of appearing text. */
export function followConversationCheckpoints(
  client: ConversationClient,
  publish: (update: { readonly conversation: ConversationView }) => void,
): () => void {
  const report = (): void =>
    publish({ conversation: { ...client.getSnapshot(), messages: client.getCanonicalMessages() } })
  report()
  return client.subscribeCheckpoints(report)
}
