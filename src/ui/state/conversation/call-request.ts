import { type Clock, pause, systemClock } from '#shared/clock.ts'
import type { ApiClient } from '../api/api-client.ts'
import { deliverInput } from '../delivery/deliver-input.ts'
import { isInputRefused } from '../delivery/refusal.ts'
import { type DeliveryApi, type DeliveryReceipt, isRunReceipt, type PendingInput } from '../delivery/types.ts'
import { deliveryNews } from './delivery-news.ts'
import { answerText } from './messages.ts'
import { isTerminalStatus } from './runs.ts'
import type { ConversationClient, ConversationRecord, RunResult } from './types.ts'

export type CallApi = DeliveryApi & Pick<ApiClient['conversations'], 'read'>

const connectionLimitMs = 20_000
const answerLimitMs = 300_000
const pollMs = 2000
const longestAnswer = 32_000

const unavailable = 'Messaging is no longer available for this agent.'
const stillWorking = {
  status: 'unknown',
  response:
    'The agent is still working or its result is not available yet. Check the full chat for updates. Do not repeat the request.',
}

/** The first value that `look` finds, now or after a change of the conversation. */
function whenChanged<T>(client: ConversationClient, signal: AbortSignal, look: () => T | null): Promise<T> {
  return new Promise((resolve, reject) => {
    const end = (): void => {
      unsubscribe()
      signal.removeEventListener('abort', stop)
    }
    const stop = (): void => {
      end()
      reject(signal.reason)
    }
    const check = (): void => {
      try {
        const found = look()
        if (found === null) return
        end()
        resolve(found)
      } catch (error) {
        end()
        reject(error)
      }
    }
    const unsubscribe = client.subscribe(check)
    signal.addEventListener('abort', stop, { once: true })
    if (signal.aborted) stop()
    else check()
  })
}

/** The outcome of whichever settles first; the others are told to stop. */
async function firstOf<T>(signal: AbortSignal, start: (signal: AbortSignal) => readonly Promise<T>[]): Promise<T> {
  const end = new AbortController()
  try {
    return await Promise.race(start(AbortSignal.any([signal, end.signal])))
  } finally {
    end.abort()
  }
}

async function waitUntilConnected(client: ConversationClient, runtime: Clock, signal: AbortSignal): Promise<void> {
  signal.throwIfAborted()
  const isConnected = (): true | null => client.getSnapshot().connection === 'connected' || null
  if (isConnected()) return
  await firstOf(signal, (either) => [
    whenChanged(client, either, isConnected),
    pause(connectionLimitMs, either, runtime).then(() => {
      throw new Error('The agent is still connecting. Retry your message when connected.')
    }),
  ])
}

/** A completed run whose text has not come yet is no answer. */
const answered = (result: RunResult | null): RunResult | null =>
  result && (result.status !== 'completed' || result.text.trim() !== '') ? result : null

function resultOfRead(record: ConversationRecord, input: PendingInput, runId: string): RunResult | null {
  if (!record.can_send) throw new Error(unavailable)
  const { run } = record
  if (record.conversation_id !== input.conversationId || run?.run_id !== runId || !isTerminalStatus(run.status)) {
    return null
  }
  const answers = record.messages.filter(({ role, run_id }) => role === 'assistant' && run_id === runId)
  return answered({ run_id: runId, status: run.status, error: run.error ?? null, text: answerText(answers) })
}

async function pollResult(
  api: CallApi,
  input: PendingInput,
  runId: string,
  runtime: Clock,
  signal: AbortSignal,
): Promise<RunResult> {
  const { organizationId, agentId, conversationId, requesterMembershipId } = input
  for (;;) {
    await pause(pollMs, signal, runtime)
    const record = await api
      .read({ organizationId, agentId, conversationId, runId, requesterMembershipId })
      .catch(() => null)
    signal.throwIfAborted()
    const result = record && resultOfRead(record, input, runId)
    if (result) return result
  }
}

async function deliver(
  api: CallApi,
  client: ConversationClient,
  input: PendingInput,
  signal: AbortSignal,
  runtime: Clock,
): Promise<DeliveryReceipt> {
  const { key } = input
  try {
    signal.throwIfAborted()
    const receipt = await deliverInput(api, input, {
      signal,
      runtime,
      finishAdmission: true,
      onNews: deliveryNews(client),
      onWaiting: (waiting) => waiting && client.waiting(waiting, key),
    })
    client.accepted(receipt, runtime.now(), key)
    return receipt
  } catch (error) {
    client.rejected(isInputRefused(error, { retry: true }), key)
    throw new Error('Delivery could not be confirmed. Check the chat before asking again.', { cause: error })
  }
}

/** Asks the agent on behalf of a voice call. The answer is the JSON text that the call's tool gets. */
export async function runCallRequest(
  api: CallApi,
  client: ConversationClient,
  input: PendingInput,
  signal: AbortSignal,
  runtime: Clock = systemClock,
): Promise<string> {
  if (!client.getSnapshot().conversation.can_queue_input) await waitUntilConnected(client, runtime, signal)
  await whenChanged(client, signal, () => !client.getSnapshot().submitting || null)
  const admitted = client.submitting(input)
  if (!admitted) throw new Error(unavailable)
  if (signal.aborted) {
    client.rejected(true, input.key)
    throw signal.reason
  }

  const receipt = await deliver(api, client, admitted, signal, runtime)
  signal.throwIfAborted()
  if (!isRunReceipt(receipt)) return JSON.stringify(receipt)

  const runId = receipt.run_id
  const result = await firstOf<RunResult | null>(signal, (either) => [
    whenChanged(client, either, () => {
      if (!client.getSnapshot().canSend) throw new Error(unavailable)
      return answered(client.runResult(runId))
    }),
    pollResult(api, admitted, runId, runtime, either),
    pause(answerLimitMs, either, runtime).then(() => null),
  ])
  if (!result) return JSON.stringify(stillWorking)
  return JSON.stringify({
    status: result.status,
    response: result.text.slice(-longestAnswer),
    truncated: result.text.length > longestAnswer,
    ...(result.error && { error: result.error }),
  })
}
