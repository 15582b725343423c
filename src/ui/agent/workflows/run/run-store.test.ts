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
  const hold = <T>(list: T[], one: T) => (list.push(one), one)
  const api = {
    workflowRun: () => hold(reads, Promise.withResolvers<WorkflowRun>()).promise,
    approveWorkflowRun: (call: object) => hold(approvals, { ...Promise.withResolvers<WorkflowRun>(), call }).promise,
  } as unknown as WorkflowApi
  const details = createRunDetails({ api, call: { organizationId: 'org', agentId: 'agent' } }, waiting)
  return { details, reads, approvals, pause: () => shownPause(details.getSnapshot()) }
}
const settle = () => new Promise((resolve) => setTimeout(resolve))

test('an approval sends its checkpoint back unchanged, and no older answer brings the buttons back', async () => {
  const { details, reads, approvals, pause } = open()
  details.setOpen(true)
  const decided = details.decide(pause()!, 'approve')
  expect(approvals[0]!.call).toMatchObject({ approved: true, checkpoint, resumeCount: 0 })
  // The conversation may tell of the run before the answer is there.
  details.receive(running)
  expect(pause()).toMatchObject({ decision: 'approve', isSent: false })
  approvals[0]!.resolve(running)
  await decided
  reads[0]!.resolve(waiting)
  await settle()
  expect(details.getSnapshot().run.status).toBe('running')
  details.receive(waiting)
  expect(pause()).toMatchObject({ decision: 'approve', isSent: true })
  details.receive(run({ status: 'needs_approval', can_approve: true, checkpoint, resume_count: 1, step_count: 4 }))
  expect(pause()).toMatchObject({ resumeCount: 1, decision: null })
})

const failures: [name: string, error: Error, found: WorkflowRun, isDecided: boolean, message: string | null][] = [
  ['an answer that was lost', new Error('Cut'), running, true, null],
  ['a request that was lost', new Error('Cut'), waiting, false, 'Cut'],
  ['a refusal, since somebody was faster', new TavApiError('Late', { status: 409 }), running, false, null],
]
test.each(failures)('after %s the run itself tells how it stands', async (_, error, found, isDecided, message) => {
  const { details, reads, approvals, pause } = open()
  const decided = details.decide(pause()!, 'approve')
  approvals[0]!.reject(error)
  await settle()
  reads[0]!.resolve(found)
  await decided
  expect(details.getSnapshot()).toMatchObject({ decisionError: message, run: { status: found.status } })
  expect(pause()?.isSent ?? false).toBe(isDecided)
})
