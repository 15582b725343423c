import { errorText } from '#shared/api-error.ts'
import { isBlank } from '#shared/checks.ts'
import { conversationKey } from '#shared/keys.ts'
import type { WorkspaceCache } from '../cache/types.ts'
import { deliveryNews } from '../conversation/delivery-news.ts'
import { effectiveSpeed, isStopCommand, isUsageCommand } from '../delivery/composer-rules.ts'
import { deliverInput } from '../delivery/deliver-input.ts'
import { preparePendingInput, sendInput } from '../delivery/pending-input.ts'
import { isInputRefused, planRejectionOf } from '../delivery/refusal.ts'
import {
  type BrowserContext,
  type ComposerInput,
  type DeliveryReceipt,
  isRunReceipt,
  type PendingInput,
} from '../delivery/types.ts'
import { isComposerLocked, mergeIntoComposer } from './composer.ts'
import { saveQuietly } from './local-save.ts'
import { saveRecentConversation } from './open-conversation.ts'
import { refusalText } from './reply-error.ts'
import type { SendTiming } from './send-timing.ts'
import type { ControllerState, OpenConversation } from './state.ts'
import type { WorkspaceController, WorkspaceSnapshot } from './types.ts'

const saveFailure = 'Message could not be saved locally.'

/** An input to the open conversation, made as the person would make it in the composer. */
export function composeInput(
  { getSnapshot }: ControllerState,
  { client }: OpenConversation,
  agentId: string,
  organizationId: string,
  browserContext: BrowserContext | null | undefined,
): ComposerInput {
  const { conversationId, text, attachments, modelPolicy, speed, session } = getSnapshot()
  const { conversation } = client.getSnapshot()
  const usedSpeed = effectiveSpeed(speed, conversation.default_model)
  return {
    organizationId,
    agentId,
    conversationId,
    text,
    attachments,
    ...(modelPolicy && { modelPolicy }),
    ...(usedSpeed && { speed: usedSpeed }),
    ...(session.state === 'signed_in' && { requesterUserId: session.userId }),
    ...(conversation.requester_membership_id && { requesterMembershipId: conversation.requester_membership_id }),
    ...(browserContext && conversation.supports_browser_context && { browserContext }),
  }
}

/** One message on its way, with what it needs to know whether its outcome still matters. */
interface Sending {
  readonly input: PendingInput
  readonly draftId: string
  readonly conversation: OpenConversation
  readonly cache: WorkspaceCache
  readonly retry: boolean
  readonly timing: SendTiming | null
  /** The cache is still in use, and the agent was not forgotten. */
  isStored(): boolean
}

/**
 * The life of a message: it leaves the composer and is held in the draft on disk; only then it goes out. A receipt ends
 * it, and a refusal gives it back to the composer. While neither is certain it stays held, and the next try takes the
 * same key. Whoever leaves meanwhile hands it over to `held-messages.ts`.
 */
export function createSend(state: ControllerState, flushDraft: () => Promise<void>, setText: (text: string) => void) {
  const { api, options, deliveryClock } = state

  /** The delivery is over: the composer is free again, and shows `patch`. */
  function settle({ conversation, input }: Sending, patch: Partial<WorkspaceSnapshot>): void {
    const isOurs = state.conversation === conversation && state.deliveringKey === input.key
    if (isOurs) state.deliveringKey = null
    state.publish(isOurs ? { pending: false, ...patch } : patch)
  }

  /** Puts a message that the service did not take back into the composer. */
  function giveBack(sending: Sending, patch: Partial<WorkspaceSnapshot>): void {
    const { input, conversation } = sending
    conversation.client.rejected(true, input.key)
    state.held = null
    settle(sending, { ...patch, ...mergeIntoComposer(input, state.getSnapshot()) })
    saveQuietly(flushDraft(), 'Draft')
  }

  /** Its outcome is not certain: the person can send it again as it is. */
  function keepHeld(sending: Sending, patch: Partial<WorkspaceSnapshot>): void {
    sending.conversation.client.rejected(false, sending.input.key)
    settle(sending, patch)
  }

  const isHeldInDraft = ({ cache, draftId, input, isStored }: Sending): boolean =>
    isStored() && cache.getDraft(draftId)?.operation?.key === input.key

  /** Null when the service has not confirmed the message; what that means for the composer is done then. */
  async function deliver(sending: Sending): Promise<DeliveryReceipt | null> {
    const { input, conversation, retry, timing } = sending
    const { client, signal } = conversation
    try {
      // Only a stored message goes out, so that it cannot be lost on the way.
      await flushDraft()
    } catch (error) {
      if (signal.aborted || !sending.isStored()) return null
      // An earlier attempt may have arrived, and under a new key the message would arrive twice.
      const end = retry ? keepHeld : giveBack
      end(sending, { error: errorText(error, saveFailure) })
      return null
    }
    if (!sending.isStored()) return null
    timing?.dispatch()
    try {
      return await deliverInput(api.conversations, input, {
        signal,
        runtime: deliveryClock,
        finishAdmission: true,
        recover: retry,
        onNews: deliveryNews(client),
        onWaiting(waiting) {
          timing?.waiting(waiting)
          if (state.conversation === conversation) client.waiting(waiting, input.key)
        },
      })
    } catch (error) {
      if (signal.aborted || !isHeldInDraft(sending)) return null
      const planRejection = planRejectionOf(error)
      // The notice about a plan is known by the service's own words.
      const textOf = planRejection ? errorText : refusalText
      const patch = { planRejection, error: textOf(error, 'Delivery is uncertain. Retry to confirm.') }
      const end = isInputRefused(error, { retry }) ? giveBack : keepHeld
      end(sending, patch)
      return null
    }
  }

  async function confirm(sending: Sending, receipt: DeliveryReceipt): Promise<boolean> {
    const { input, draftId, conversation, cache } = sending
    if (!isHeldInDraft(sending)) return false
    const accepted = isRunReceipt(receipt) ? { receipt, at: deliveryClock.now() } : null
    const isHeldHere = state.agentId === input.agentId && state.held?.key === input.key
    if (isHeldHere) {
      state.accepted = accepted
      state.held = null
      state.conversation?.client.accepted(receipt, accepted?.at, input.key)
      settle(sending, {})
    }
    // Where the person has moved on, the draft alone remembers the message.
    const settled = { operation: null, receipt: accepted?.receipt ?? null, acceptedAt: accepted?.at ?? null }
    try {
      await (isHeldHere ? flushDraft() : cache.saveDraft({ ...cache.getDraft(draftId)!, ...settled }))
    } catch (error) {
      if (state.conversation === conversation) state.publish({ error: errorText(error, saveFailure) })
    }
    if (state.conversation === conversation) saveRecentConversation(state)
    return true
  }

  /** Goes past a message that waits for the agent to be done with what is to be stopped. */
  async function stopAgent({ signal }: OpenConversation, composed: ComposerInput): Promise<boolean> {
    const input = preparePendingInput(null, composed, true)
    setText('')
    try {
      await sendInput(api.conversations, input, { signal, requesterUserId: input.requesterUserId })
      return true
    } catch (error) {
      if (signal.aborted) return false
      // Joined to what was written since, it would be no command any more.
      if (isBlank(state.getSnapshot().text)) setText(input.text)
      state.publish({ error: refusalText(error, 'The agent could not be stopped. Try again.') })
      return false
    }
  }

  /** Until the agent is read, its composer is locked and nothing can be sent. */
  const isAgentUnread = (): boolean => state.getSnapshot().pending && state.deliveringKey === null

  async function agentIsRead(): Promise<void> {
    let waited: Promise<void> | null = null
    while (isAgentUnread() && state.selecting !== waited) {
      waited = state.selecting
      await waited
    }
  }

  const send: WorkspaceController['send'] = async (text, givenAgentId, givenConversationId, browserContext) => {
    const startedAt = performance.now()
    const agentId = givenAgentId ?? state.agentId
    const conversationId = givenConversationId ?? state.getSnapshot().conversationId
    const isOpen = () => state.agentId === agentId && state.getSnapshot().conversationId === conversationId
    if (agentId === null || !isOpen()) return false
    if (isAgentUnread()) {
      await agentIsRead()
      if (!isOpen()) return false
    }
    const { conversation, cache } = state
    if (typeof text === 'string') {
      const isHeldText = text === state.getSnapshot().held?.text
      if (state.held && isComposerLocked(state) && !isHeldText) {
        throw new Error('Finish confirming the pending message before sending another one.')
      }
      setText(text)
    }

    const { held } = state
    const composer = state.getSnapshot()
    if (conversation && !held && isUsageCommand(composer.text, composer.attachments)) {
      setText('')
      await conversation.usage.refresh()
      return false
    }
    const { organizationId, page, pending } = composer
    if (conversation && organizationId !== null && state.deliveringKey !== null) {
      if (!isStopCommand(composer.text, composer.attachments)) return false
      return stopAgent(conversation, composeInput(state, conversation, agentId, organizationId, browserContext))
    }
    const hasContent = held !== null || !isBlank(composer.text) || composer.attachments.length > 0
    if (!conversation || !cache || organizationId === null || !page?.selected_agent || pending || !hasContent)
      return false
    if (!conversation.client.getSnapshot().canSend) return false

    const composed = composeInput(state, conversation, page.selected_agent.id, organizationId, browserContext)
    const input = conversation.client.submitting(preparePendingInput(held, composed, true))
    if (!input) return false
    conversation.usage.close()

    const retry = held !== null
    const timing =
      options.trackSendTiming?.({
        client: conversation.client,
        signal: conversation.signal,
        startedAt,
        agentId,
        retry,
        attachmentCount: input.attachments?.length ?? 0,
      }) ?? null
    const generation = cache.viewGeneration(agentId)
    const sending: Sending = {
      input,
      draftId: conversationKey(agentId, conversationId),
      conversation,
      cache,
      retry,
      timing,
      isStored: () => state.cache === cache && !cache.disposed && cache.viewGeneration(agentId) === generation,
    }
    state.held = input
    state.accepted = null
    state.deliveringKey = input.key
    state.publish({ pending: true, error: null, starting: false, ...(!retry && { text: '', attachments: [] }) })
    // Left at once, the message still goes out from here.
    const leave = cache.draftSenders.take(sending.draftId)
    const receipt = await deliver(sending)
    if (receipt) timing?.received(receipt)
    else timing?.finish('send_failed')
    const isConfirmed = receipt !== null && (await confirm(sending, receipt))
    leave()
    // Another delivery of the same message may have settled it first.
    if (state.conversation === conversation && state.deliveringKey === input.key) settle(sending, {})
    return isConfirmed
  }
  return send
}
