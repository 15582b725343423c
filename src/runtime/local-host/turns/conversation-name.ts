/** Of a conversation with Codex until its first message names it: the page numbers only the others. */
export const unnamedConversation = 'New conversation'

const longestName = 120

/** One line that says what a conversation is about. */
export function conversationName(message: string): string {
  const line = message.replaceAll(/\s+/g, ' ').trim()
  return line.length > longestName ? `${line.slice(0, longestName - 1)}…` : line
}
