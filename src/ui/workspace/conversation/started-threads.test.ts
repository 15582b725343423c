import { expect, test } from 'vitest'
import type { ConversationMessage } from '#shared/records/message.ts'
import { createConversationClient } from '#ui/state/conversation/client.ts'
import { followStartedThreads } from './started-threads.ts'

const conversation_id = 'main'
const start = (id: string): ConversationMessage => ({
  id,
  role: 'assistant',
  text: '',
  parts: [{ id, type: 'tool_activity', tool_call_id: id, label: 'Start conversation', status: 'completed' }],
})
const record = (ids: readonly string[], older_cursor: string | null) => ({
  ...{ conversation_id, messages: ids.map(start), older_cursor },
  ...{ can_send: true, has_active_run: false },
})

test('only a thread that starts while somebody looks is told of', () => {
  const client = createConversationClient(record(['cached'], 'older'))
  let count = 0
  followStartedThreads(client, () => count++)
  client.event({ type: 'snapshot', ...record(['cached', 'while away'], 'older') })
  client.prependHistory(record(['long ago'], null), 'older')
  expect([count, client.getCanonicalMessages().length]).toEqual([0, 3])
  client.event({ type: 'message', conversation_id, message: start('now') })
  expect(count).toBe(1)
})
