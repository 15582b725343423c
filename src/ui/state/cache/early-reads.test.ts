import { expect, test, vi } from 'vitest'
import type { CacheRequest } from '#shared/cache-protocol.ts'
import { cacheScopeKey } from '#shared/keys.ts'
import type { ConversationRecord } from '../conversation/types.ts'
import { createEarlyReads } from './early-reads.ts'
import { createScriptedWorkspace } from './testing/scripted-workspace.ts'
import { createWorkspaceCache } from './workspace-cache.ts'

const conversation = (text: string): ConversationRecord => ({
  conversation_id: 'main',
  messages: [{ id: text, role: 'user', text }],
  has_active_run: false,
  can_send: true,
})

test('a start shows the last view from one early reading, and the rest follows without a loss', async () => {
  await using workspace = await createScriptedWorkspace({})
  await workspace.cache.hydrate()
  for (const agentId of ['a', 'b']) {
    await workspace.cache.saveConversation(agentId, conversation(agentId))
    await workspace.cache.saveHistoryMarker(agentId, 7)
  }
  await workspace.cache.saveSelection('b')
  await workspace.restart()

  const loads: string[] = []
  let isBusy = true
  workspace.file.before = async ({ kind, collection, ...request }: CacheRequest) => {
    if (kind === 'load') loads.push([collection, ...((request as { ids?: string[] }).ids ?? [])].join(' '))
    // What could not be read early is asked for again.
    if (collection === 'preferences' && isBusy) {
      isBusy = false
      loads.pop()
      throw new Error('Busy for a moment')
    }
  }
  const early = createEarlyReads({
    status: async () => ({ state: 'signed_in', userId: 'user', organizationId: 'org_1', navigationGeneration: 1 }),
    onSession: () => () => undefined,
    cacheRequest: workspace.file.cacheRequest,
  })
  await vi.waitFor(() => expect(loads).toContain('conversations ["b","main"]'))
  const persistence = early.persistence(cacheScopeKey('user', 'org_1'))
  const cache = createWorkspaceCache({ api: workspace.api, organizationId: 'org_1', persistence })
  await cache.showLastView()
  expect(cache.conversations.toArray.map(({ agentId }) => agentId)).toEqual(['b'])
  expect(new Set(loads).size).toBe(loads.length)

  const opened = cache.conversations.get('["b","main"]')
  await cache.saveConversation('a', conversation('new'))
  await cache.hydrate()
  expect(cache.conversations.get('["a","main"]')).toMatchObject({ value: conversation('new'), marker: 7 })
  expect(cache.conversations.get('["b","main"]')).toBe(opened)
  await cache.dispose()
})
