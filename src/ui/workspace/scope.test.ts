import { expect, test } from 'vitest'
import type { AgentsPage } from '#ui/state/api/records.ts'
import { emptyWorkspace } from '#ui/state/controller/snapshot.ts'
import type { WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import {
  browserScopeKey,
  conversationScopeKey,
  documentScopeKey,
  sessionKey,
  sidePanelKey,
  workspaceKey,
} from './scope.ts'

const page = { selected_agent: { id: 'a1', name: 'Juniper', status: 'active' }, agents: [] } satisfies AgentsPage
const signedIn: WorkspaceSnapshot = {
  ...emptyWorkspace,
  session: { state: 'signed_in', userId: 'u', organizationId: 'o', navigationGeneration: 3 },
  conversationId: 't1',
  page,
}
const besideLocalAgent = { ...signedIn, localSurface: true, localAgentId: 'l1' }

const keysOf = (snapshot: WorkspaceSnapshot) => [
  workspaceKey(snapshot),
  sessionKey(snapshot),
  sidePanelKey(snapshot),
  conversationScopeKey(snapshot),
  browserScopeKey(snapshot),
  documentScopeKey(snapshot),
]

test.each<[string, WorkspaceSnapshot, (string | null)[]]>([
  ['an open thread', signedIn, ['u:o', 'u:o:3', 'u:o:a1', 'u:o:a1:t1', 'u:o:a1:t1:3', '["u","o","a1","t1",3]']],
  ['a local agent', besideLocalAgent, ['u:o', 'u:o:3', 'u:o:local:l1', 'u:o:a1:t1', 'u:o:local:l1:t1:3', null]],
  [
    'the creation of a local agent, over another one',
    { ...besideLocalAgent, creating: true },
    ['u:o', 'u:o:3', 'u:o:a1', 'u:o:a1:t1', 'u:o:a1:t1:3', null],
  ],
  ['no agent', { ...signedIn, page: null }, ['u:o', 'u:o:3', null, null, null, null]],
  [
    'no organization',
    { ...signedIn, session: { state: 'signed_in', userId: 'u', organizationId: null } },
    [null, null, null, null, null, null],
  ],
  ['nobody', emptyWorkspace, [null, null, null, null, null, null]],
])('the keys of %s', (_, snapshot, keys) => {
  expect(keysOf(snapshot)).toEqual(keys)
})

test('the panel of a named agent is its own, whatever is shown', () => {
  expect(sidePanelKey(besideLocalAgent, 'a2')).toBe('u:o:a2')
})
