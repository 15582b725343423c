import { expect, test } from 'vitest'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import type { ConversationView, PresentedMessage } from '#ui/state/conversation/types.ts'
import { emptyWorkspace } from '#ui/state/controller/snapshot.ts'
import type { WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { centreViewOf, conversationContentOf, waitsForFirstStart } from './centre-view.ts'

const data = {} as WorkspaceCache
const conversation = {} as ConversationView
const agent = { id: 'a1', name: 'Juniper', status: 'active' }
const ready = { data, organizationId: 'o' }
const allOpen = { missionControlOpen: true, appsOpen: true, storeOpen: true, creating: true }

test.each<[Partial<WorkspaceSnapshot>, string]>([
  [{ ...ready, ...allOpen }, 'mission-control'],
  [{ ...ready, ...allOpen, missionControlOpen: false }, 'apps'],
  [{ ...ready, storeOpen: true, creating: true }, 'store'],
  [{ ...ready, creating: true, localAgentsEnabled: true, localAgentId: 'l1' }, 'creation'],
  [{ ...ready, localAgentsEnabled: true, localAgentId: 'l1' }, 'local-agent'],
  [{ ...ready, localAgentId: 'l1' }, 'conversation'],
  [allOpen, 'conversation'],
])('%o fills the centre with %s', (state, view) => {
  expect(centreViewOf({ ...emptyWorkspace, ...state })).toBe(view)
})

const nobodyYet = { selected_agent: null, agents: [], creation_enabled: true, runtime_versions: ['v2'] }

test.each<[Partial<WorkspaceSnapshot>, string]>([
  [{ data, starting: true, conversation }, 'starting'],
  [{ data, conversation }, 'conversation'],
  [{ data, page: { selected_agent: agent, agents: [agent] } }, 'opening'],
  [{ data, page: { selected_agent: agent, agents: [agent] }, error: 'Setup failed.' }, 'choose'],
  [{ data, page: nobodyYet }, 'first-agent'],
  [{ data, page: nobodyYet, pending: true }, 'loading'],
  [{ data, page: { ...nobodyYet, runtime_versions: ['v1'] } }, 'choose'],
  [{ data, page: { ...nobodyYet, agents: [agent] } }, 'choose'],
  [{ data, error: 'Agent access is no longer available.' }, 'choose'],
  [{}, 'loading'],
])('below the header, %o shows as %s', (state, content) => {
  expect(conversationContentOf({ ...emptyWorkspace, ...state })).toBe(content)
})

test('only an agent that has never answered waits for its first start', () => {
  const isWaiting = (...messages: readonly Partial<PresentedMessage>[]) =>
    waitsForFirstStart({
      ...emptyWorkspace,
      page: { selected_agent: { ...agent, provisioning: { status: 'provisioning' } }, agents: [] },
      conversation: { connection: 'reconnecting', messages } as unknown as ConversationView,
    })
  const written = { role: 'user', delivery: 'waiting' } as const
  expect(isWaiting(written)).toBe(true)
  // What was read of the agent may be older than its start.
  expect(isWaiting({ role: 'user' }, { role: 'assistant' }, written)).toBe(false)
  expect(isWaiting()).toBe(false)
})
