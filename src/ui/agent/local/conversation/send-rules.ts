import { isBlank } from '#shared/checks.ts'
import { splitLocalAgentMentions } from '#shared/local-agents/mentions.ts'
import { type LocalComposerState, longestDraft, mostAttachments } from '#ui/state/local-agents/composer-store.ts'

/** What the conversation itself allows right now. */
export interface ConversationState {
  /** Its history has been read. */
  readonly isReady: boolean
  /** A turn waits or runs, here or in the runtime's own window. */
  readonly isBusy: boolean
  /** Nobody knows how a turn ended, so nothing may follow it. */
  readonly isUndecided: boolean
}

export interface SendState {
  /** The other agent that the message goes to. */
  readonly recipient: string | null
  readonly problem: string | null
  readonly canSend: boolean
  readonly canChooseFiles: boolean
}

export function sendStateOf(composer: LocalComposerState, conversation: ConversationState): SendState {
  const { content, attaching, sending } = composer
  const { draft, attachments } = content
  const { recipients, message } = splitLocalAgentMentions(draft)
  const [recipient = null] = recipients
  const hasFiles = attachments.length > 0
  let problem: string | null = null
  if (draft.length > longestDraft) problem = 'Use up to 16,000 characters.'
  else if (recipients.length > 1) problem = 'Choose one Local agent.'
  else if (recipient !== null && hasFiles) problem = 'Remove attachments to send to a Local agent.'
  const isFree = conversation.isReady && !conversation.isBusy && !conversation.isUndecided && !sending && !attaching
  const hasContent = !isBlank(message) || (recipient === null && hasFiles)
  return {
    recipient,
    problem,
    canSend: isFree && problem === null && hasContent,
    canChooseFiles: recipient === null && attachments.length < mostAttachments,
  }
}
