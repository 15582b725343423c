import { TavApiError } from '#shared/api-error.ts'
import { expect, test } from 'vitest'
import type { PendingInput } from '../delivery/types.ts'
import { createTestClock } from '../delivery/test-clock.ts'
import { type CallApi, runCallRequest } from './call-request.ts'
import { createConversationClient } from './client.ts'
import type { ConversationRecord } from './types.ts'

const conversation_id = 'main'
const run_id = 'run_1'
const record: ConversationRecord = {
  conversation_id,
  messages: [],
  can_send: true,
  can_queue_input: true,
  has_active_run: false,
}
const input: PendingInput = {
  organizationId: 'org_1',
  agentId: 'agent_1',
  conversationId: conversation_id,
  key: 'key_1',
  text: 'What is new?',
}
const settle = async (): Promise<void> => {
  for (let turn = 0; turn < 50; turn++) await Promise.resolve()
}

async function ask(read: Partial<ConversationRecord>, send: unknown = { conversation_id, status: 'running', run_id }) {
  const clock = createTestClock()
  const client = createConversationClient(record, { runtime: clock })
  const api: CallApi = {
    send: () => (send instanceof Error ? Promise.reject(send) : Promise.resolve(send)),
    delivery: () => Promise.reject(new Error('not asked for')),
    read: () => Promise.resolve({ ...record, ...read }),
  }
  const answer = runCallRequest(api, client, input, new AbortController().signal, clock)
  answer.catch(() => undefined)
  await settle()
  return { clock, client, answer }
}

test('answers with the end of a long text as it streams in', async () => {
  const { client, answer } = await ask({})
  client.event({ type: 'run', conversation_id, run_id, status: 'completed' })
  const text = `${'a'.repeat(8000)}${'b'.repeat(32_000)}`
  client.event({ type: 'message', conversation_id, message: { id: 'm', role: 'assistant', text, run_id } })
  expect(JSON.parse(await answer)).toEqual({ status: 'completed', response: 'b'.repeat(32_000), truncated: true })
})

test('finds a failed run without a stream', async () => {
  const { clock, answer } = await ask({ run: { run_id, status: 'failed', error: 'Out of credit' } })
  clock.advance(2000)
  expect(JSON.parse(await answer)).toEqual({ status: 'failed', response: '', truncated: false, error: 'Out of credit' })
})

test('says after five minutes that the agent is still at work', async () => {
  const { clock, answer } = await ask({})
  clock.advance(300_000)
  expect(JSON.parse(await answer)).toMatchObject({ status: 'unknown' })
})

test('takes a refused question back', async () => {
  const { client, answer } = await ask({}, new TavApiError('Invalid', { status: 422 }))
  await expect(answer).rejects.toThrow('Delivery could not be confirmed. Check the chat before asking again.')
  expect(client.getSnapshot()).toMatchObject({ messages: [], submitting: false })
})
