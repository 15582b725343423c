import { isApiStatus } from '#shared/api-error.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { CreatedThread } from '#ui/state/api/clients/threads.ts'
import type { ComputeStore } from '#ui/state/cache/types.ts'
import type { NewThreadRequest } from '../places/choose-place.ts'
import { type FirstInput, readAttempt, type ThreadAttempt } from './attempt.ts'

interface StartOptions {
  readonly api: Pick<ApiClient['conversations'], 'createThread'>
  readonly organizationId: string
  readonly agentId: string
  readonly store: Pick<ComputeStore, 'read' | 'write'>
  readonly body: NewThreadRequest
  readonly makeKey?: () => string
  /** The thread is there; what did not arrive of its first message must be kept now. */
  readonly created: (threadId: string, first: FirstInput | null, message: string) => Promise<void>
}

function firstInputOf(answer: CreatedThread): FirstInput | null {
  const { first_input: first, first_input_key: key, first_input_requester_membership_id: membershipId } = answer
  if (first?.delivery_status === 'rejected') return { status: 'refused' }
  if (first?.delivery_status !== 'waiting' || !key) return null
  return { status: 'waiting', key, ...(membershipId && { requesterMembershipId: membershipId }) }
}

/** Creates a thread with its first message, once, however often it is tried. Gives the thread's id. */
export async function startConversationThread({
  api,
  organizationId,
  agentId,
  store,
  body,
  makeKey = () => crypto.randomUUID(),
  created,
}: StartOptions): Promise<string> {
  let attempt: ThreadAttempt = readAttempt(store.read()) ?? { key: makeKey(), body, createdId: null, first: null }
  const isCurrent = () => readAttempt(store.read())?.key === attempt.key
  await store.write(attempt)
  if (attempt.createdId === null) {
    let answer: CreatedThread
    try {
      answer = await api.createThread({ organizationId, agentId, key: attempt.key, body: { ...attempt.body } })
    } catch (error) {
      if (isApiStatus(error, 422) && isCurrent()) await store.write(null)
      throw error
    }
    if (!isCurrent()) throw new Error('Conversation creation changed. Open the current attempt to continue.')
    attempt = { ...attempt, createdId: answer.thread.id, first: firstInputOf(answer) }
    await store.write(attempt)
  }
  const threadId = attempt.createdId!
  await created(threadId, attempt.first, attempt.body.message)
  if (isCurrent()) await store.write(null)
  return threadId
}
