import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { type WorkflowRun, workflowRun } from '#ui/state/api/workflow-records.ts'
import { WorkflowRunDetails } from './run-details.tsx'
import type { WorkflowApi } from './run-store.ts'

const run = (members: object): WorkflowRun => workflowRun({ id: 'run', steps: [], ...members })!
const asking = run({ status: 'needs_input', can_answer: true, finished_at: '2026-07-01T10:00:00Z' })
const running = run({ status: 'running', resume_count: 1 })

test('an answer to a run outlives the folded card, and what became of it stays to be read', async () => {
  let current: WorkflowRun
  const api = {
    workflowRun: async () => current,
    answerWorkflowRun: async () => (current = running),
  } as unknown as WorkflowApi
  const access = { api, call: { organizationId: 'org', agentId: 'agent' }, signIn: {} }
  const show = (now: WorkflowRun) => <WorkflowRunDetails access={access} run={(current = now)} now={0} isAlone />
  const { rerender } = render(show(asking))
  const head = page.getByRole('button', { name: /^Workflow/ })
  const field = page.getByRole('textbox', { name: 'Your answer' })
  await head.click()
  await field.fill('12 mm')
  await head.click()
  await expect.element(field).not.toBeInTheDocument()
  await head.click()
  await expect.element(field).toHaveValue('12 mm')

  rerender(show(running))
  const line = page.getByRole('status')
  await expect.element(line).toHaveTextContent('This run waits for no answer any more. You had written: 12 mm')

  rerender(show(run({ ...asking, resume_count: 2, finished_at: '2026-07-01T11:00:00Z' })))
  await field.fill('10 mm')
  await page.getByRole('button', { name: 'Send answer' }).click()
  await expect.element(line).toHaveTextContent('Sent. The step is running again with your answer.')
})

test('the question is read out with the way to approve it, and a double click approves none that nobody has read', async () => {
  const pauseAt = (resume_count: number) =>
    run({
      status: 'needs_approval',
      can_approve: true,
      resume_count,
      checkpoint: { kind: 'approval', prompt: `Pause ${resume_count}` },
    })
  const approved: number[] = []
  const api = {
    approveWorkflowRun: async ({ resumeCount }: { resumeCount: number }) => {
      approved.push(resumeCount)
      return pauseAt(resumeCount + 1)
    },
  } as unknown as WorkflowApi
  const access = { api, call: { organizationId: 'org', agentId: 'agent' } }
  render(<WorkflowRunDetails access={access} run={pauseAt(0)} now={0} />)
  const approve = page.getByRole('button', { name: 'Approve' })
  await expect.element(approve).toHaveAccessibleDescription('Pause 0')
  await approve.dblClick()
  await expect.element(page.getByText('Pause 1')).toBeVisible()
  expect(approved).toEqual([0])
  await approve.click()
  await expect.element(page.getByText('Pause 2')).toBeVisible()
})

test('the output of a step that was read while it ran is not taken for all of it', async () => {
  const at = (status: string, more: object) => {
    const step = { id: 'step', kind: 'command', status, output_preview: 'Line 1', output_preview_complete: false }
    return run({ status: 'running', steps: [{ ...step, ...more }] })
  }
  let current = at('running', {})
  const api = {
    workflowRun: async () => current,
    workflowStepOutput: async () => (current.steps?.[0]?.finished_at ? 'Line 1, line 2 and line 3' : 'Line 1, line 2'),
  } as unknown as WorkflowApi
  const access = { api, call: { organizationId: 'org', agentId: 'agent' } }
  const show = () => <WorkflowRunDetails access={access} run={current} now={0} isAlone />
  const { rerender } = render(show())
  await page.getByRole('button', { name: /^Workflow/ }).click()
  const more = page.getByRole('button', { name: 'Show full output' })
  await more.click()
  await expect.element(page.getByText('Line 1, line 2')).toBeVisible()

  current = at('failed', { finished_at: '2026-07-01T10:00:00Z' })
  rerender(show())
  await more.click()
  await expect.element(page.getByText('Line 1, line 2 and line 3')).toBeVisible()
})
