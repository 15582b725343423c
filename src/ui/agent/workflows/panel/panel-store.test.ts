import { expect, test } from 'vitest'
import { type WorkflowRun, workflowRun } from '#ui/state/api/workflow-records.ts'
import type { WorkflowApi } from '../run/run-store.ts'
import { createWorkflowsStore } from './panel-store.ts'

const run = (members: object): WorkflowRun => workflowRun({ id: 'run', ...members })!

test('a run that goes on in the conversation goes on beside it, without waiting for the next round', async () => {
  let current = run({ status: 'needs_approval', step_count: 2 })
  const nothing = async () => ({ workflows: [] })
  const api = {
    workflowSummaries: nothing,
    workflowRunTotals: nothing,
    workflowRuns: async () => ({ items: [current] }),
    workflowRun: async () => ({ ...current, steps: [] }),
  } as unknown as WorkflowApi
  const store = createWorkflowsStore({ api, call: { organizationId: 'org', agentId: 'agent' } })
  await store.poll(new AbortController().signal)
  store.chooseRun('run')
  await expect.poll(() => store.getSnapshot().run?.status).toBe('needs_approval')

  const earlier = current
  current = run({ status: 'running', resume_count: 1, step_count: 3 })
  store.receive(current)
  expect(store.getSnapshot().runs).toEqual([current])
  await expect.poll(() => store.getSnapshot().run).toMatchObject({ status: 'running', steps: [] })
  store.receive(earlier)
  expect(store.getSnapshot().runs).toEqual([current])
})

test('a round that fails says so until the next one works', async () => {
  let isCut = false
  const api = {
    workflowRun: async () => {
      if (isCut) throw new Error('Cut')
      return run({ status: 'running' })
    },
  } as unknown as WorkflowApi
  const store = createWorkflowsStore({ api, call: { organizationId: 'org', agentId: 'agent' } })
  const round = () => store.poll(new AbortController().signal)
  store.chooseRun('run')
  await expect.poll(() => store.getSnapshot().run?.status).toBe('running')
  isCut = true
  await round()
  expect(store.getSnapshot().runError).toBe('Cut')
  isCut = false
  await round()
  expect(store.getSnapshot().runError).toBeNull()
})
