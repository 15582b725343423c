import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { LocalConversationRecord } from '#shared/local-agents/records.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import type { LocalAgentClient } from '#ui/state/local-agents/client.ts'
import { LocalConversation } from './local-conversation.tsx'

const conversation: LocalConversationRecord = {
  id: 'thread',
  agentId: 'agent',
  name: 'Ada',
  runtime: { kind: 'openclaw' },
  draft: '',
}

test('a message stands in the conversation from Enter on, and a draft that was not saved is forgotten with it', async () => {
  const taken = Promise.withResolvers<void>()
  let isSaving = false
  const client: LocalAgentClient = {
    async request(method, given) {
      if (method === 'history') return { operations: [], events: [], next: null }
      if (method === 'saveDraft' && !isSaving) throw new Error('The host is being started')
      if (method !== 'submit') return []
      const { operationId, text } = given as { operationId: string; text: string }
      await taken.promise
      return { id: operationId, threadId: 'thread', text, status: 'queued', fresh: true }
    },
  }
  render(
    <div style={{ display: 'flex', flexDirection: 'column', height: 500 }}>
      <LocalConversation
        client={client}
        conversation={conversation}
        agentName="Ada"
        peers={[]}
        onWorking={() => undefined}
      />
    </div>,
  )
  const box = page.getByRole('textbox', { name: 'Message Ada' })
  await box.click()
  await userEvent.keyboard('Hello')
  await expect.element(page.getByRole('alert')).toHaveTextContent('The host is being started')
  isSaving = true
  await userEvent.keyboard('{Enter}')
  const message = page.getByRole('region', { name: 'Local conversation' }).getByText('Hello')
  await expect.element(message).toBeVisible()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
  const element = message.element()
  taken.resolve()
  await expect.element(page.getByRole('button', { name: /stop/i })).toBeVisible()
  // It was never taken away in between.
  expect(message.element()).toBe(element)
})
