import { expect, test } from 'vitest'
import type { LocalConversationRecord } from '#shared/local-agents/records.ts'
import type { LocalAgentClient } from './client.ts'
import { createLocalComposerStore } from './composer-store.ts'

const conversation: LocalConversationRecord = {
  id: 'thread',
  agentId: 'agent',
  name: 'Ada',
  runtime: { kind: 'openclaw' },
  draft: '',
}

/** A host whose answers the test gives itself, in the order of the questions. */
function startStore() {
  const drafts: string[] = []
  const submits: {
    readonly input: { readonly operationId: string; readonly text: string }
    take(): void
    lose(): void
  }[] = []
  const client: LocalAgentClient = {
    async request(method, given) {
      if (method === 'saveDraft') return void drafts.push((given as { draft: string }).draft)
      const input = given as { operationId: string; text: string }
      const { promise, resolve, reject } = Promise.withResolvers<unknown>()
      submits.push({
        input,
        take: () => resolve({ ...turnOf(input), fresh: true, remainingDraft: { draft: '' } }),
        lose: () => reject(new Error('The line was cut')),
      })
      return promise
    },
  }
  const store = createLocalComposerStore(client, conversation)
  return { store, drafts, submits, shown: () => store.getSnapshot().content.draft }
}

const turnOf = ({ operationId, text }: { operationId: string; text: string }) =>
  ({ id: operationId, threadId: 'thread', text, status: 'completed' }) as const

const settle = () => new Promise((resolve) => setTimeout(resolve))

test('keeps what is written while a message is on its way', async () => {
  const { store, drafts, submits, shown } = startStore()
  void store.write({ draft: 'first' })
  const onItsWay = () => store.getSnapshot().sending?.text
  const sent = store.send(({ text }) => expect([text, onItsWay()]).toEqual(['first', 'first']))
  // The host has not even saved it by now.
  expect([shown(), onItsWay()]).toEqual(['', 'first'])
  await store.write({ draft: 'second' })
  await settle()
  expect(drafts.at(-1)).toBe('first')
  submits[0]!.take()
  expect(await sent).toMatchObject({ text: 'first' })
  await settle()
  expect([shown(), drafts.at(-1), onItsWay()]).toEqual(['second', 'second', undefined])

  const next = store.send()
  await settle()
  const saved = [...drafts]
  submits[1]!.take()
  await next
  await settle()
  // Else it would stand there again after the next start.
  expect(drafts).toEqual(saved)
})

test.each([
  ['nothing', 'and more'],
  ['more', 'and more of it'],
])('a lost answer gives the words back in front, and after %s the turn takes them away again', async (_, written) => {
  const { store, submits, shown } = startStore()
  await store.write({ draft: 'yes' })
  const lost = store.send()
  await settle()
  await store.write({ draft: 'and more' })
  submits[0]!.lose()
  await expect(lost).rejects.toThrow('The line was cut')
  expect(shown()).toBe('yes\n\nand more')
  await store.write({ draft: `yes\n\n${written}` })
  expect(store.reconcile([turnOf(submits[0]!.input)])).toBe(true)
  expect(shown()).toBe(written)

  await store.write({ draft: 'yes' })
  const again = store.send()
  await settle()
  submits[1]!.take()
  await again
  expect(submits[1]!.input.operationId).not.toBe(submits[0]!.input.operationId)
})

test('the same words keep their id until the host is known to have them', async () => {
  const { store, submits } = startStore()
  await store.write({ draft: 'yes' })
  for (const end of ['lose', 'take'] as const) {
    const sent = store.send().catch(() => null)
    await settle()
    submits.at(-1)![end]()
    await sent
  }
  expect(submits[1]!.input).toEqual(submits[0]!.input)
})
