import { expect, test } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import { type WorkflowRun, workflowRun } from '#ui/state/api/workflow-records.ts'
import { createRunDetails, shownPause, type WorkflowApi } from './run-store.ts'

const checkpoint = { kind: 'approval', prompt: 'Pay?', token: { of: 'the service' } }
const run = (members: object): WorkflowRun => workflowRun({ id: 'run', ...members })!
const waiting = run({ status: 'needs_approval', can_approve: true, checkpoint, step_count: 2 })
const running = run({ status: 'running', resume_count: 1, step_count: 3, steps: [] })

function open() {
  const reads: PromiseWithResolvers<WorkflowRun>[] = []
  const approvals: (PromiseWithResolvers<WorkflowRun> & { call: object })[] = []
  const retries: PromiseWithResolvers<WorkflowRun>[] = []
  const hold = <T>(list: T[], one: T) => (list.push(one), one)
  const api = {
    workflowRun: () => hold(reads, Promise.withResolvers<WorkflowRun>()).promise,
    approveWorkflowRun: (call: object) => hold(approvals, { ...Promise.withResolvers<WorkflowRun>(), call }).promise,
    retryWorkflowRun: () => hold(retries, Promise.withResolvers<WorkflowRun>()).promise,
  } as unknown as WorkflowApi
  const details = createRunDetails({ api, call: { organizationId: 'org', agentId: 'agent' } }, waiting)
  return { details, reads, approvals, retries, pause: () => shownPause(details.getSnapshot()) }
}
const settle = () => new Promise((resolve) => setTimeout(resolve))

test('an approval sends its checkpoint back unchanged, and no older answer brings the buttons back', async () => {
  const { details, reads, approvals, pause } = open()
  details.setOpen(true)
  const decided = details.decide(pause()!, 'approve')
  expect(approvals[0]!.call).toMatchObject({ approved: true, checkpoint, resumeCount: 0 })
  // The conversation may tell of the run before the answer is there.
  details.receive(running)
  expect(pause()).toMatchObject({ decision: 'approve', outcome: null })
  approvals[0]!.resolve(running)
  await decided
  reads[0]!.resolve(waiting)
  await settle()
  expect(details.getSnapshot().run.status).toBe('running')
  details.receive(waiting)
  expect(pause()).toMatchObject({ decision: 'approve', outcome: 'sent' })
  details.receive(run({ status: 'needs_approval', can_approve: true, checkpoint, resume_count: 1, step_count: 4 }))
  expect(pause()).toMatchObject({ resumeCount: 1, decision: null })
  // Somebody else decided that one.
  details.receive(run({ status: 'running', resume_count: 2, step_count: 5 }))
  expect(pause()).toBeNull()
})

const late = new TavApiError('Late', { status: 409 })
const cut = new Error('Cut')
const failures: [name: string, error: Error, found: WorkflowRun | Error, outcome: string | null, message: unknown][] = [
  ['an answer that was lost', cut, running, 'elsewhere', null],
  ['a request that was lost', cut, waiting, null, 'Your decision could not be sent. Try again.'],
  ['a refusal, since somebody was faster', late, running, 'elsewhere', null],
  ['a line that stays cut', cut, cut, null, expect.stringContaining('nobody knows')],
]
test.each(failures)('after %s only what the run shows is said', async (_, error, found, outcome, message) => {
  const { details, reads, approvals, pause } = open()
  const decided = details.decide(pause()!, 'approve')
  approvals[0]!.reject(error)
  await settle()
  if (found instanceof Error) reads[0]!.reject(found)
  else reads[0]!.resolve(found)
  await decided
  expect(details.getSnapshot()).toMatchObject({
    decisionError: message,
    run: { status: (found instanceof Error ? waiting : found).status },
  })
  expect(pause()?.outcome).toBe(outcome)
})

test('a retried step of which nobody knows is read again until the run tells', async () => {
  const { details, reads, retries } = open()
  details.receive(
    run({ status: 'step_failed', finished_at: '2026-07-01T10:00:00Z', retry_step_id: 's', step_count: 3 }),
  )
  const retried = details.retry()
  retries[0]!.reject(cut)
  await settle()
  reads[0]!.reject(cut)
  await retried
  expect(details.getSnapshot()).toMatchObject({ retrying: false, error: expect.stringContaining('nobody knows') })
  void details.refresh()
  reads[1]!.resolve(running)
  await settle()
  expect(details.getSnapshot()).toMatchObject({ error: null, run: { status: 'running' } })
})

test('after a read that failed, the end of a run is read again', async () => {
  const { details, reads } = open()
  details.setOpen(true)
  const ended = run({ status: 'succeeded', finished_at: '2026-07-01T10:00:00Z', step_count: 3 })
  details.receive(ended)
  reads[1]!.reject(cut)
  await settle()
  void details.refresh()
  reads[2]!.resolve(ended)
  await settle()
  expect(details.getSnapshot().error).toBeNull()
  void details.refresh()
  expect(reads).toHaveLength(3)
})
