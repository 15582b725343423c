import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { buildWorkflowSteps } from '../model/build-steps.ts'
import { WorkflowDiagram } from './workflow-diagram.tsx'

test('a step goes from the picture with its workflow, also when another one had its name', async () => {
  const pictureOf = (steps: readonly object[]) => (
    <WorkflowDiagram steps={buildWorkflowSteps({ steps }).steps} statuses={null} selected={null} />
  )
  const { rerender } = render(pictureOf([{ id: 'build', steps: [{ id: 'test' }] }, { id: 'test' }, { id: 'ship' }]))
  await expect.element(page.getByText('Test')).toHaveLength(2)
  rerender(pictureOf([{ id: 'plan' }, { id: 'ship' }]))
  await expect.element(page.getByText('Test')).toHaveLength(0)
})
