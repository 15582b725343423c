import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { TavApiError } from '#shared/api-error.ts'
import { type PanelHost, PanelHostProvider } from '#ui/agent/panel/panel-host.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import { type WorkspaceAccess, WorkspaceProvider } from '#ui/state/workspace-context.ts'
import { RelayMessageForm } from './message-form.tsx'

test('a refusal says why and gives the text back, unless an earlier try may have arrived', async () => {
  const refusal = new TavApiError('Only managers can write here.', { status: 403 })
  const create = vi.fn<(call: { body: { key: string } }) => Promise<never>>().mockRejectedValue(refusal)
  const host = {
    data: { detail: () => null, unfinished: new Map() },
    organizationId: 'org_1',
    agent: { id: 'agent_a' },
  }
  const owner = { organizationId: 'org_1', agentId: 'agent_a', requesterId: 'user_1', scope: 'scope_1' }
  render(
    <WorkspaceProvider value={{ api: { relay: { message: () => ({ create }) } } } as unknown as WorkspaceAccess}>
      <PanelHostProvider value={host as unknown as PanelHost}>
        <RelayMessageForm owner={owner} target="booking-fix" title="Fix the seat map" onSent={() => undefined} />
      </PanelHostProvider>
    </WorkspaceProvider>,
  )
  const field = page.getByRole('textbox')
  const check = page.getByRole('button', { name: 'Check delivery' })
  await userEvent.type(field, 'Which deck')
  await userEvent.click(page.getByRole('button', { name: 'Send message' }))
  await expect.element(page.getByText(refusal.message)).toBeVisible()
  await userEvent.type(field, '?')
  await expect.element(field).toHaveValue('Which deck?')

  create.mockRejectedValueOnce(new Error('Could not reach the service.'))
  await userEvent.click(page.getByRole('button', { name: 'Send message' }))
  await expect.element(page.getByText(/^Delivery is unconfirmed/)).toBeVisible()
  await userEvent.click(check)
  await expect.element(page.getByText(refusal.message)).toBeVisible()
  await expect.element(check).toBeVisible()
  const [first, second, third] = create.mock.calls.map(([{ body }]) => body.key)
  expect(second).not.toBe(first)
  expect(third).toBe(second)
})
