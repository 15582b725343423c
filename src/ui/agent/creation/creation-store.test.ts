import { expect, onTestFinished, test, vi } from 'vitest'
import type { BridgedRequest } from '#bridge/records.ts'
import type { DesktopBridge } from '#bridge/operations.ts'
import { createApiClient } from '#ui/state/api/api-client.ts'
import { createScriptedService, lineCut } from '#ui/state/controller/testing/scripted-service.ts'
import { createCreationStore } from './creation-store.ts'

type Create = (make: () => object, tryNumber: number) => { status: number; body?: unknown }

/** A page that shows the screen for new agents. `create` answers the requests for one. */
async function openCreation(create: Create) {
  const service = createScriptedService()
  const keys: (string | undefined)[] = []
  service.play(({ method, path, headers, body }: BridgedRequest, usual) => {
    if (/\/agents\/page(\?|$)/.test(path)) {
      const { status, body: page } = usual()
      return { status, body: { ...(page as object), creation_enabled: true, runtime_versions: ['v2'] } }
    }
    if (method !== 'POST' || !/\/agents(\?|$)/.test(path)) return undefined
    keys.push(headers?.['Idempotency-Key'])
    const make = () => {
      const { name } = JSON.parse(body!) as { name: string }
      const agent = { id: `agent_${name}`, name, status: 'active', can_manage: true }
      service.agents.set(agent.id, agent)
      service.conversations.set(agent.id, [])
      return { agent }
    }
    return create(make, keys.length)
  })
  const workspace = service.createPage()
  onTestFinished(() => workspace.dispose())
  await workspace.start()
  workspace.showCreation()
  const cache = workspace.getShellSnapshot().data!
  const api = createApiClient(service.bridge as unknown as DesktopBridge)
  const store = createCreationStore({ cache, organizationId: 'org_1', api, workspace })
  return { service, workspace, store, keys }
}

test('an agent whose answer was lost is found again, though the plan allows no other', async () => {
  const { store, workspace, keys } = await openCreation((make, tryNumber) => {
    if (tryNumber > 1) return { status: 403, body: { error: 'Your plan allows 12 agents.' } }
    make()
    return lineCut()
  })
  store.update({ name: 'Harbour' })
  await store.submit()
  expect(store.getSnapshot()).toMatchObject({ pending: false, operation: { name: 'Harbour' } })

  const shownNames = new Set<string>()
  store.subscribe(() => {
    if (workspace.getShellSnapshot().creating) shownNames.add(store.getSnapshot().name)
  })
  await store.submit()
  expect([...shownNames]).toEqual(['Harbour'])
  expect(new Set(keys).size).toBe(1)
  expect(workspace.getShellSnapshot()).toMatchObject({
    creating: false,
    page: { selected_agent: { id: 'agent_Harbour' } },
  })
  expect(store.getSnapshot()).toMatchObject({ name: '', operation: null, createdAgentId: null, error: null })
})

test('a retry takes no agent that a teammate has given the same name', async () => {
  const { service, store, workspace, keys } = await openCreation((make, tryNumber) =>
    tryNumber === 1 ? lineCut() : { status: 200, body: make() },
  )
  store.update({ name: 'Harbour', visibility: 'organization' })
  await store.submit()
  const theirs = { name: 'Harbour', status: 'active', can_manage: true, visibility: 'organization' } as const
  service.agents.set('agent_theirs', { id: 'agent_theirs', ...theirs })
  await store.submit()
  expect(workspace.getShellSnapshot().page?.selected_agent?.id).toBe('agent_Harbour')
  expect(new Set(keys).size).toBe(1)
})

test('a request that fails again and again can be given up and changed', async () => {
  const { store, workspace, keys } = await openCreation((make, tryNumber) =>
    tryNumber < 3 ? { status: 500, body: { error: 'Out of order.' } } : { status: 200, body: make() },
  )
  store.update({ name: 'One', visibility: 'organization' })
  await store.submit()
  expect(store.getSnapshot()).toMatchObject({ operation: { name: 'One' }, canStartOver: false })
  await store.submit()
  expect(store.getSnapshot().canStartOver).toBe(true)
  store.startOver()
  store.update({ name: 'Two' })
  await store.submit()
  expect(workspace.getShellSnapshot().page?.selected_agent?.id).toBe('agent_Two')
  expect(new Set(keys).size).toBe(2)
})

test('a plain refusal lets the person change the name, and the next try has its own key', async () => {
  const { store, workspace, keys } = await openCreation((make, tryNumber) =>
    tryNumber === 1 ? { status: 403, body: { error: 'Your plan allows 12 agents.' } } : { status: 200, body: make() },
  )
  store.update({ name: 'One' })
  await store.submit()
  expect(store.getSnapshot()).toMatchObject({ name: 'One', operation: null, error: 'Your plan allows 12 agents.' })
  store.update({ name: 'Two' })
  await store.submit()
  expect(new Set(keys).size).toBe(2)
  expect(workspace.getShellSnapshot().page?.selected_agent?.id).toBe('agent_Two')
})

test('a created agent that is deleted before it was opened does not lock the next creation', async () => {
  const { store, workspace, service } = await openCreation((make) => ({ status: 200, body: make() }))
  store.update({ name: 'Brief' })
  workspace.closeCreation()
  await workspace.selectAgent('agent_a')
  // It was created while the person looked at something else.
  const cache = workspace.getShellSnapshot().data!
  await cache.saveCreationDraft({ id: 'new', name: 'Brief', operation: null, createdAgentId: 'agent_b' })
  await vi.waitFor(() => expect(store.getSnapshot().createdAgentId).toBe('agent_b'))
  await workspace.deleteAgent('agent_b', 1)
  await vi.waitFor(() => expect(store.getSnapshot()).toMatchObject({ name: '', createdAgentId: null }))
  store.update({ name: 'Next' })
  expect(store.getSnapshot().name).toBe('Next')
  expect(service.agents.has('agent_b')).toBe(false)
})
