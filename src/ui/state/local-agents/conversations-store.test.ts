import { expect, test } from 'vitest'
import type { LocalConversationRecord } from '#shared/local-agents/records.ts'
import type { LocalAgentClient } from './client.ts'
import { conversationLabels, createLocalConversations } from './conversations-store.ts'

const conversation = (id: string, change: Partial<LocalConversationRecord> = {}): LocalConversationRecord => ({
  id,
  agentId: 'agent',
  name: 'Ada',
  runtime: { kind: 'openclaw' },
  draft: '',
  ...change,
})

/** A host whose answers the test lets go itself. Each is as things stood when it was asked. */
function startStore(list: readonly LocalConversationRecord[]) {
  let held = list
  const waiting: (() => void)[] = []
  const client: LocalAgentClient = {
    async request(method) {
      if (method === 'createThread') held = [conversation(`new${held.length}`), ...held]
      const answer = method === 'createThread' ? held[0] : held
      await new Promise<void>((resolve) => waiting.push(resolve))
      return answer
    },
  }
  const store = createLocalConversations(client, 'agent')
  const answer = async (place: number) => {
    waiting[place]!()
    await new Promise((resolve) => setTimeout(resolve))
  }
  const { signal } = new AbortController()
  const shown = () => {
    const { list: all, selectedId } = store.getSnapshot()
    return [selectedId, all.map(({ id }) => id).join()]
  }
  return { store, answer, shown, refresh: () => store.refresh(signal), hold: (next: typeof list) => (held = next) }
}

test('the last choice wins, in whatever order the answers come, and nothing doubles', async () => {
  const { store, answer, shown, refresh } = startStore([conversation('b'), conversation('a')])
  void refresh()
  await answer(0)
  expect(shown()).toEqual(['b', 'b,a'])

  const first = store.select('a')
  const second = store.create({})
  void refresh()
  await answer(3)
  await answer(2)
  await answer(1)
  expect([await first, await second]).toEqual([false, true])
  expect(shown()).toEqual(['new2', 'new2,b,a'])
})

test('a list that was asked for before a model changed does not bring the old one back', async () => {
  const codex = conversation('c', { runtime: { kind: 'codex', model: 'old' } })
  const { store, answer, refresh, hold } = startStore([codex])
  void refresh()
  await answer(0)
  void refresh()
  store.changeModel('new')
  await answer(1)
  expect(store.getSnapshot().list[0]?.runtime.model).toBe('new')
  const before = store.getSnapshot()
  hold([{ ...codex, runtime: { kind: 'codex', model: 'new' } }])
  void refresh()
  await answer(2)
  expect(store.getSnapshot()).toBe(before)
})

test('conversations without a name of their own are numbered from the oldest', () => {
  const codex = conversation('c', { name: 'Port', runtime: { kind: 'codex' } })
  expect([...conversationLabels([conversation('b'), codex, conversation('a')], 'Ada').values()]).toEqual([
    'Conversation 3',
    'Port',
    'Conversation 1',
  ])
})
