import { randomUUID } from 'node:crypto'
import { isBlank, isIdText } from '#shared/checks.ts'
import { splitLocalAgentMentions } from '#shared/local-agents/mentions.ts'
import type { DesktopBrowserEndpoint, SubmitInput } from '#shared/local-agents/methods.ts'
import type { LocalAsset, SubmittedTurn } from '#shared/local-agents/records.ts'
import { filledText, listOf, number, readWhen, recordOf, text } from '#shared/readers.ts'
import type { Host } from '../host.ts'
import { pictureRefusal } from '../openclaw/runtime.ts'
import { Refusal, required } from '../refusal.ts'
import { conversationName, unnamedConversation } from '../turns/conversation-name.ts'
import { checkAttachments, checkText, unknownConversation } from './conversation-rules.ts'

export const readSubmit = recordOf<SubmitInput>(
  {
    threadId: filledText,
    operationId: readWhen((value): value is string => isIdText(value, 128)),
    text,
    attachments: listOf(filledText),
  },
  { desktopBrowser: recordOf<DesktopBrowserEndpoint>({ port: number, token: filledText, opening: filledText }, {}) },
)

const sameFiles = (files: readonly LocalAsset[], ids: readonly string[]) =>
  files.length === ids.length && files.every(({ id }, place) => id === ids[place])

/**
 * Takes a message exactly once: turn and emptied draft are written together, and whoever lost the answer gets the same
 * turn again. Nothing here waits, so no other request comes between.
 */
export function submit(host: Host, input: SubmitInput): SubmittedTurn {
  const { catalog, agents, assets, connections, conversations, turns, runner } = host
  const { threadId, operationId, attachments, desktopBrowser } = input
  const sender = required(conversations.find(threadId), unknownConversation)

  const answer = (fresh: boolean): SubmittedTurn => {
    const { draft, draftAttachments } = conversations.find(threadId)!
    return { ...turns.find(operationId)!, fresh, remainingDraft: { draft, draftAttachments } }
  }

  if (turns.find(operationId)) {
    const isSentAgain = sender.draft === input.text && sameFiles(sender.draftAttachments, attachments)
    if (isSentAgain) catalog.change(() => conversations.saveDraft(threadId, '', []))
    return answer(false)
  }

  /** The conversation that the message goes to, made when there is none. */
  function inboxOf(agentId: string): string {
    const agent = required(agents.find(agentId), 'The mentioned agent is no longer on this computer')
    const found = conversations.findInbox(agent)
    if (found) return found
    const { folder, runtime, instructions } = agent
    const id = randomUUID()
    conversations.add({
      ...{ id, agentId, folder, runtime, instructions },
      ...{ name: 'Inbox', draft: '', imported: [], isInbox: true },
    })
    return id
  }

  const { recipients, message } = splitLocalAgentMentions(checkText(input.text))
  const [recipient] = recipients
  if (recipients.length > 1) throw new Refusal('Choose one Local agent.')
  if (recipient && attachments.length > 0) throw new Refusal('Remove attachments to send to a Local agent.')
  if (isBlank(message) && attachments.length === 0) throw new Refusal('Write a message first')
  const files = checkAttachments(attachments, assets)
  const refusal = pictureRefusal(connections.find(sender.runtime.inferenceConnectionId ?? ''), files)
  if (refusal) throw new Refusal(refusal)

  const { threadId: target } = catalog.change(() => {
    conversations.saveDraft(threadId, '', [])
    const receiver = recipient ? inboxOf(recipient) : threadId
    if (!recipient && sender.name === unnamedConversation && !isBlank(message)) {
      conversations.rename(threadId, conversationName(message))
    }
    return turns.add({ id: operationId, threadId: receiver, text: input.text, attachments: files })
  })
  // The page stands beside the sender's conversation, and only there.
  if (desktopBrowser && target === threadId) runner.lendBrowser(operationId, desktopBrowser)
  runner.advance(target)
  return answer(true)
}
