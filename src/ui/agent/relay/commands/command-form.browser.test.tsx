import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { TavApiError } from '#shared/api-error.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import type { RelayOperations } from '../messages/run-operation.ts'
import { RelayCommandForm } from './command-form.tsx'
import { createRelayCommandStore } from './command-store.ts'

test('a refused command can be corrected, unless an earlier try may have arrived', async () => {
  const refusal = new TavApiError('This name is taken.', { status: 409 })
  const create = vi.fn<RelayOperations['create']>().mockRejectedValue(refusal)
  const owner = { organizationId: 'org_1', agentId: 'agent_a', requesterId: 'user_1', scope: 'scope_1' }
  const store = createRelayCommandStore(sessionStorage, owner, ['channels', ''])
  store.save({ action: { name: 'channel.create', arguments: {} }, values: {}, intent: null, receipt: null })
  const ignore = () => undefined
  render(
    <RelayCommandForm
      store={store}
      operations={{ create, read: vi.fn<RelayOperations['read']>() }}
      command={store.read()!}
      onClose={ignore}
      onDone={ignore}
      onRetained={ignore}
    />,
  )
  const name = page.getByRole('textbox', { name: 'Name' })
  const submit = page.getByRole('button', { name: 'Create channel' })
  await userEvent.type(name, 'releases')
  await userEvent.click(submit)
  await expect.element(page.getByText(refusal.message)).toBeVisible()
  await userEvent.type(name, '-2')

  create.mockRejectedValueOnce(new Error('Could not reach the service.'))
  await userEvent.click(submit)
  await userEvent.click(page.getByRole('button', { name: 'Check result' }))
  await expect.element(page.getByText(/^The result is unconfirmed/)).toBeVisible()
  await expect.element(name).toBeDisabled()
  const keys = create.mock.calls.map(([{ body }]) => [body.key, (body.arguments as { name: string }).name])
  expect(keys).toEqual([[expect.any(String), 'releases'], keys[2], [expect.any(String), 'releases-2']])
})
