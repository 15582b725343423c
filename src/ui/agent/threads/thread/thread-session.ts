import { errorText, isApiStatus, TavApiError } from '#shared/api-error.ts'
import { isBlank } from '#shared/checks.ts'
import { pause } from '#shared/clock.ts'
import { conversationKey } from '#shared/keys.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import { frameClock } from '#ui/base/common/frame-clock.ts'
import { prefersReducedMotion } from '#ui/base/common/page-attention.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { Attachment } from '#ui/state/api/attachments.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { mergeIntoComposer, withUploadResults } from '#ui/state/controller/composer.ts'
import { loadOlderPages } from '#ui/state/controller/older-messages.ts'
import { newestForCache } from '#ui/state/conversation/cached-record.ts'
import { createConversationClient } from '#ui/state/conversation/client.ts'
import { connectConversationStream } from '#ui/state/conversation/connect-conversation.ts'
import { deliveryNews } from '#ui/state/conversation/delivery-news.ts'
import type { StreamBridge } from '#ui/state/conversation/event-source.ts'
import type { ConversationClient, ConversationRecord } from '#ui/state/conversation/types.ts'
import { deliverInput } from '#ui/state/delivery/deliver-input.ts'
import { preparePendingInput } from '#ui/state/delivery/pending-input.ts'
import { isInputRefused } from '#ui/state/delivery/refusal.ts'
import { isRunReceipt, type PendingInput } from '#ui/state/delivery/types.ts'

export interface ThreadSessionState {
  /** Null until the thread is read. */
  readonly client: ConversationClient | null
  readonly text: string
  readonly attachments: readonly Attachment[]
  /** The message that is on its way, or whose arrival is not certain. */
  readonly held: PendingInput | null
  readonly isSending: boolean
  readonly error: string | null
  /** The error passes by itself. */
  readonly isRetrying: boolean
  readonly isLoadingOlder: boolean
  readonly olderError: string | null
}

type Written = Pick<ThreadSessionState, 'text' | 'attachments'>

export interface ThreadSession extends ReadableStore<ThreadSessionState> {
  write(update: (written: Written) => Written): void
  send(): void
  loadOlder(): void
}

export interface ThreadSessionOptions {
  readonly api: Pick<ApiClient, 'conversations'>
  readonly bridge: StreamBridge
  readonly data: WorkspaceCache
  readonly organizationId: string
  readonly agentId: string
  readonly threadId: string
  readonly viewerId: string
}

const firstRetryMs = 1000
const longestRetryMs = 15_000

/** A failure that says nothing about the thread itself. */
const isPassing = (error: unknown) =>
  !(error instanceof TavApiError) || error.status >= 500 || error.status === 408 || error.status === 429

const deleted = 'This thread was deleted.'

const empty: ThreadSessionState = {
  client: null,
  text: '',
  attachments: [],
  held: null,
  isSending: false,
  error: null,
  isRetrying: false,
  isLoadingOlder: false,
  olderError: null,
}

/** One open thread beside the main conversation: followed, written and answered for as long as somebody shows it. */
export function createThreadSession({
  api: { conversations },
  bridge,
  data,
  organizationId,
  agentId,
  threadId,
  viewerId,
}: ThreadSessionOptions): ThreadSession {
  const store = createSnapshotStore(empty)
  const change = (update: Partial<ThreadSessionState>) => store.set({ ...store.getSnapshot(), ...update })
  const draftId = conversationKey(agentId, threadId)
  const call = { organizationId, agentId, conversationId: threadId }
  let stay = new AbortController()
  const keepSending = () => data.draftSenders.take(draftId)

  const saveDraft = (draft: Written & { readonly operation: PendingInput | null }) =>
    data.saveDraft({
      ...data.getDraft(draftId),
      id: draftId,
      agentId,
      conversationId: threadId,
      receipt: null,
      acceptedAt: null,
      ...draft,
    })
  const save = () => {
    const { text, attachments, held } = store.getSnapshot()
    return saveDraft({ text, attachments, operation: held })
  }
  const failWith = (fallback: string) => (error: unknown) => change({ error: errorText(error, fallback) })
  const saveQuietly = () => void save().catch(failWith('Draft could not be saved.'))

  async function read(signal: AbortSignal): Promise<ConversationRecord> {
    await data.readDrafts()
    for (let delay = firstRetryMs; ; delay = Math.min(delay * 2, longestRetryMs)) {
      try {
        return await conversations.read({ ...call, signal })
      } catch (error) {
        signal.throwIfAborted()
        if (!isPassing(error)) throw error
        const isStarting = isApiStatus(error, 503)
        change({
          error: isStarting ? 'The agent’s computer is starting. Retrying…' : 'Thread could not be loaded. Retrying…',
          isRetrying: true,
        })
      }
      await pause(delay, signal)
    }
  }

  function join(record: ConversationRecord, signal: AbortSignal): ConversationClient {
    const client = createConversationClient(record, {
      animateText: () => !prefersReducedMotion(),
      revealClock: frameClock,
      deltaPublishIntervalMs: 16,
    })
    client.snapshot(record)
    const leave = connectConversationStream({
      bridge,
      organizationId,
      agentId,
      client,
      data,
      current: () => !signal.aborted,
      probeAccess: () => conversations.read(call),
      onLineBack: conversations.onLineBack,
      async catchUp() {
        const arrivals = client.arrivals()
        const latest = await conversations.read({ ...call, signal })
        if (!signal.aborted) client.snapshot(latest, arrivals)
      },
      async revoked(error) {
        // Nobody says whether the agent is gone or the thread alone. Without the agent, the pane goes too.
        const isDeleted = await conversations.read({ ...call, signal }).then(
          () => false,
          (refusal: unknown) => isApiStatus(refusal, 404),
        )
        if (!signal.aborted) change({ error: isDeleted ? deleted : error })
      },
      failed: failWith('Thread could not be saved.'),
    })
    signal.addEventListener('abort', () => {
      leave?.()
      client.dispose()
    })
    return client
  }

  async function open(signal: AbortSignal): Promise<void> {
    try {
      const record = await read(signal)
      signal.throwIfAborted()
      const client = join(record, signal)
      const draft = data.getDraft(draftId)
      const held = draft?.operation ?? null
      if (held) client.restoreDelivery(held)
      store.set({ ...empty, client, text: draft?.text ?? '', attachments: draft?.attachments ?? [], held })
      // It only saves the agent time.
      if (record.can_send) conversations.warm(call).catch(() => undefined)
      // Its delivery ended with the view, or with the application.
      if (held) void send()
    } catch (error) {
      const text = isApiStatus(error, 404) ? deleted : errorText(error, 'Thread could not be loaded.')
      if (!signal.aborted) change({ error: text, isRetrying: false })
    }
  }

  /** The outcome of a message. When the thread was left meanwhile, its draft alone remembers it. */
  function settle(input: PendingInput, signal: AbortSignal, isGivenBack: boolean): Promise<void> {
    if (!signal.aborted) {
      change({ held: null, ...(isGivenBack && mergeIntoComposer(input, store.getSnapshot())) })
      return save()
    }
    const draft = data.getDraft(draftId)
    if (draft?.operation?.key !== input.key) return Promise.resolve()
    const written = { text: draft.text, attachments: draft.attachments ?? [] }
    return saveDraft({ ...(isGivenBack ? mergeIntoComposer(input, written) : written), operation: null })
  }

  async function deliver(
    client: ConversationClient,
    input: PendingInput,
    isRetry: boolean,
    signal: AbortSignal,
  ): Promise<void> {
    try {
      const receipt = await deliverInput(conversations, input, {
        signal,
        finishAdmission: true,
        recover: isRetry,
        onNews: deliveryNews(client),
        onWaiting: (waiting) => signal.aborted || client.waiting(waiting, input.key),
      })
      if (!signal.aborted) client.accepted(receipt, isRunReceipt(receipt) ? Date.now() : undefined, input.key)
      await settle(input, signal, false).catch(failWith('Draft could not be saved.'))
    } catch (error) {
      const isRefused = isInputRefused(error, { retry: isRetry })
      if (!signal.aborted) {
        client.rejected(isRefused, input.key)
        change({
          error: isApiStatus(error, 404)
            ? `${deleted} Your message was not sent.`
            : errorText(error, 'Message could not be sent.'),
        })
      }
      if (isRefused) await settle(input, signal, true).catch(failWith('Draft could not be saved.'))
    }
  }

  async function send(): Promise<void> {
    const { signal } = stay
    const { client, held, text, attachments, isSending } = store.getSnapshot()
    const hasContent = held !== null || !isBlank(text) || attachments.length > 0
    if (!client?.getControlSnapshot().canSend || isSending || !hasContent) return
    const membershipId = client.getSnapshot().conversation.requester_membership_id
    const { modelPolicy, speed } = data.getDraft(draftId) ?? {}
    let input: PendingInput | null
    try {
      const composed = {
        ...call,
        text,
        attachments,
        requesterUserId: viewerId,
        ...(membershipId && { requesterMembershipId: membershipId }),
        ...(modelPolicy && { modelPolicy }),
        ...(speed && { speed }),
      }
      input = client.submitting(preparePendingInput(held, composed, true))
    } catch (error) {
      return failWith('Message could not be sent.')(error)
    }
    if (!input) return
    change({ held: input, isSending: true, error: null, ...(!held && { text: '', attachments: [] }) })
    try {
      await save()
    } catch (error) {
      if (signal.aborted) return
      client.rejected(!held, input.key)
      change({
        held,
        isSending: false,
        error: errorText(error, 'Message could not be saved.'),
        ...(!held && mergeIntoComposer(input, store.getSnapshot())),
      })
      return
    }
    const stopSending = keepSending()
    await deliver(client, input, held !== null, signal)
    stopSending()
    if (!signal.aborted) change({ isSending: false })
  }

  async function loadOlder(): Promise<void> {
    const { signal } = stay
    const { client, isLoadingOlder } = store.getSnapshot()
    if (!client?.getSnapshot().conversation.older_cursor || isLoadingOlder) return
    change({ isLoadingOlder: true, olderError: null })
    let olderError: string | null = null
    try {
      const hasLoaded = await loadOlderPages(client, (cursor) => conversations.read({ ...call, cursor }), signal)
      if (hasLoaded)
        data
          .saveConversation(agentId, newestForCache(client.getRecentConversation()))
          .catch(failWith('Thread could not be saved.'))
    } catch (error) {
      olderError = errorText(error, 'Older messages could not be loaded.')
    }
    if (!signal.aborted) change({ isLoadingOlder: false, olderError })
  }

  let followers = 0
  let isOpen = false
  function stopIfUnused(): void {
    if (followers > 0) return
    isOpen = false
    stay.abort()
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe(listener) {
      const unsubscribe = store.subscribe(listener)
      followers++
      if (!isOpen) {
        isOpen = true
        stay = new AbortController()
        stay.signal.addEventListener('abort', keepSending())
        void open(stay.signal)
      }
      return () => {
        unsubscribe()
        followers--
        // Whoever takes over in the same turn keeps it open.
        queueMicrotask(stopIfUnused)
      }
    },
    write(update) {
      const { held, isSending, text, attachments } = store.getSnapshot()
      const written = update({ text, attachments })
      // What is held cannot be changed, and shows in the place of what was written.
      const isLocked = held !== null && !isSending
      change(isLocked ? { attachments: withUploadResults(attachments, written.attachments) } : written)
      saveQuietly()
    },
    send: () => void send(),
    loadOlder: () => void loadOlder(),
  }
}
