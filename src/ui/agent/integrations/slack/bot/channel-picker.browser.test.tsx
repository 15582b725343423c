import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { type PanelHost, PanelHostProvider } from '#ui/agent/panel/panel-host.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import { type WorkspaceAccess, WorkspaceProvider } from '#ui/state/workspace-context.ts'
import { ChannelPicker } from './channel-picker.tsx'

test('a search outlives its list, until the person empties the field', async () => {
  const channel = { id: 'C1', name: 'finance', is_member: true, is_private: true, is_slack_connect: false }
  const slackChannels = vi.fn<(call: { query: object }) => Promise<object>>(async () => ({
    channels: [{ ...channel, published: false }],
    next_cursor: null,
  }))
  const host = { data: { detail: () => null }, organizationId: 'org_tern', agent: { id: 'agent_ledger' } }
  render(
    <WorkspaceProvider value={{ api: { integrations: { slackChannels } } } as unknown as WorkspaceAccess}>
      <PanelHostProvider value={host as unknown as PanelHost}>
        <ChannelPicker value={null} kind={null} emptyText="None" disabled={false} onChange={() => undefined} />
      </PanelHostProvider>
    </WorkspaceProvider>,
  )
  const field = page.getByPlaceholder('Search Slack channels…')
  const list = page.getByRole('listbox')
  const lastQuery = () => slackChannels.mock.lastCall?.[0].query
  await userEvent.type(field, 'fin')
  await expect.element(page.getByRole('option')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(list).not.toBeInTheDocument()
  await expect.element(field).toHaveValue('fin')

  await userEvent.click(page.getByRole('button', { name: 'Refresh channels' }))
  await expect.element(page.getByRole('option')).toBeVisible()
  expect(lastQuery()).toMatchObject({ q: 'fin', refresh: true })

  await userEvent.keyboard('{Escape}')
  await expect.element(list).not.toBeInTheDocument()
  await userEvent.keyboard('{Escape}')
  await expect.element(field).toHaveValue('')
  await expect.poll(lastQuery).toMatchObject({ q: '' })
  expect(slackChannels).toHaveBeenCalledTimes(3)
})
