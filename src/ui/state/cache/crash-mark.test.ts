import { expect, test } from 'vitest'
import { cacheScopeKey, conversationKey } from '#shared/keys.ts'
import type { ConversationRecord } from '../conversation/types.ts'
import { createCrashMark } from './crash-mark.ts'
import { createEarlyReads } from './early-reads.ts'
import { createScriptedWorkspace } from './testing/scripted-workspace.ts'
import { createWorkspaceCache } from './workspace-cache.ts'

const conversation = (text: string): ConversationRecord => ({
  conversation_id: 'main',
  messages: [{ id: text, role: 'user', text }],
  has_active_run: false,
  can_send: true,
})

test('after a crash the next start has the drafts, and nothing of the old view comes back later', async () => {
  await using workspace = await createScriptedWorkspace({})
  const id = conversationKey('a')
  await workspace.cache.hydrate()
  await workspace.cache.saveSelection('a')
  await workspace.cache.saveConversation('a', conversation('old'))
  await workspace.cache.saveConversation('b', conversation('old'))
  await workspace.cache.saveDraft({ id, agentId: 'a', conversationId: 'main', text: 'Half a thought' })
  await workspace.restart()

  const kept = new Map<string, string>()
  const storage = () => ({
    getItem: (name: string) => kept.get(name) ?? null,
    setItem: (name: string, value: string) => void kept.set(name, value),
    removeItem: (name: string) => void kept.delete(name),
  })
  /** A page as it starts, over what the last one left. */
  const open = async () => {
    const mark = createCrashMark(storage)
    const early = createEarlyReads(
      {
        status: async () => ({ state: 'signed_in', userId: 'user', organizationId: 'org_1', navigationGeneration: 1 }),
        onSession: () => () => undefined,
        cacheRequest: workspace.file.cacheRequest,
      },
      mark,
    )
    await early.status()
    const persistence = early.persistence(cacheScopeKey('user', 'org_1'))
    const cache = createWorkspaceCache({ api: workspace.api, organizationId: 'org_1', persistence })
    await cache.showLastView()
    const seen = () => cache.conversations.toArray.map(({ agentId, value }) => `${agentId} ${value.messages[0]!.text}`)
    return { mark, cache, seen }
  }

  const first = await open()
  expect(first.seen()).toEqual(['a old'])
  first.mark.viewStands()
  first.mark.crashed()
  first.mark.pageLeaves()
  await first.cache.dispose()

  const second = await open()
  expect(second.seen()).toEqual([])
  expect(second.cache.selections.size).toBe(0)
  expect(second.cache.getDraft(id)?.text).toBe('Half a thought')
  await second.cache.saveConversation('a', conversation('new'))
  second.mark.viewStands()
  await second.cache.hydrate()
  second.mark.pageLeaves()
  await second.cache.dispose()

  const third = await open()
  await third.cache.hydrate()
  expect(third.seen()).toEqual(['a new'])
  await third.cache.dispose()
})
