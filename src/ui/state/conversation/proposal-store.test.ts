import { TavApiError } from '#shared/api-error.ts'
import { expect, test } from 'vitest'
import { createTestClock } from '../delivery/test-clock.ts'
import { createWorkflowProposalStore, type WorkflowProposal, type WorkflowProposalApi } from './proposal-store.ts'

const proposal: WorkflowProposal = { id: 'wp_1', digest: 'd1', path: 'workflows/a', definition: {} }
const failure = (status: number): Error => new TavApiError(`Failed ${status}`, { status })
const settle = async (): Promise<void> => {
  for (let turn = 0; turn < 10; turn++) await Promise.resolve()
}

function start(loads: (WorkflowProposal | Error)[], save: WorkflowProposal | Error = proposal) {
  const clock = createTestClock()
  const calls: string[] = []
  const answer = (call: string, result: WorkflowProposal | Error): Promise<WorkflowProposal> => {
    calls.push(call)
    return result instanceof Error ? Promise.reject(result) : Promise.resolve(result)
  }
  const api: WorkflowProposalApi = {
    workflowProposal: () => answer('load', loads.shift() ?? failure(500)),
    saveWorkflowProposal: () => answer('save', save),
    reviseWorkflowProposal: () => answer('revise', save),
  }
  const page = { isVisible: true }
  const store = createWorkflowProposalStore(
    api,
    { organizationId: 'org_1', agentId: 'agent_1', proposalId: 'wp_1' },
    clock,
    () => page.isVisible,
  )
  return { clock, calls, page, store }
}

test('asks every five seconds, while somebody looks, until the proposal is there', async () => {
  const { clock, calls, page, store } = start([failure(500), proposal])
  const leave = store.subscribe(() => undefined)
  await settle()
  expect(store.getSnapshot()).toMatchObject({ proposal: null, loadError: 'Failed 500' })
  page.isVisible = false
  clock.advance(20_000)
  expect(calls).toHaveLength(1)
  page.isVisible = true
  clock.advance(5000)
  await settle()
  expect(store.getSnapshot()).toMatchObject({ proposal, loadError: null })
  clock.advance(60_000)
  leave()
  expect(calls).toHaveLength(2)
})

test('stops for good when there is none', async () => {
  const { clock, calls, store } = start([failure(404)])
  store.subscribe(() => undefined)
  await settle()
  store.turnEnded()
  clock.advance(60_000)
  expect(store.getSnapshot().unavailable).toBe(true)
  expect(calls).toEqual(['load'])
})

test('saves the shown proposal only, and reads it again after a conflict', async () => {
  const latest = { ...proposal, digest: 'd2' }
  const { calls, store } = start([proposal, latest], failure(409))
  store.subscribe(() => undefined)
  await settle()
  expect(await store.save({ ...proposal })).toBe(false)
  expect(calls).toEqual(['load'])
  expect(await store.save(proposal)).toBe(false)
  await settle()
  expect(calls).toEqual(['load', 'save', 'load'])
  expect(store.getSnapshot()).toMatchObject({ proposal: latest, saving: false, saveError: 'Failed 409' })
})

test('a save whose answer was lost is read until something is known, and cannot be pressed again before', async () => {
  const off = { kind: 'schedule', on: false }
  const saved = { ...proposal, saved: { at: null, by: { kind: 'user' } }, starts: off } as WorkflowProposal
  const { clock, calls, store } = start([proposal, failure(503), saved, saved], new Error('Cut'))
  store.subscribe(() => undefined)
  await settle()
  expect(await store.save(proposal)).toBe(false)
  await settle()
  expect(store.getSnapshot()).toMatchObject({ saving: true, saveError: expect.stringContaining('No answer') })
  expect(await store.save(proposal)).toBe(false)
  clock.advance(5000)
  await settle()
  expect(store.getSnapshot()).toMatchObject({ proposal: saved, saving: false, saveError: null })
  // Turning on is another matter: the workflow is still off.
  await store.save(saved)
  await settle()
  expect(store.getSnapshot()).toMatchObject({
    saving: false,
    saveError: 'The workflow could not be turned on. Try again.',
  })
  expect(calls).toEqual(['load', 'save', 'load', 'load', 'save', 'load'])
})
