import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { type PanelHost, PanelHostProvider } from '#ui/agent/panel/panel-host.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import { slackSettings } from '#ui/state/api/channel-records.ts'
import { type WorkspaceAccess, WorkspaceProvider } from '#ui/state/workspace-context.ts'
import { ReplyPlaces } from './reply-places.tsx'
import type { SlackUpdate } from './use-slack-update.ts'

test('saving one place leaves the others as somebody else has set them meanwhile', async () => {
  const update = vi.fn<(change: SlackUpdate) => Promise<boolean>>(async () => false)
  const host = { data: { detail: () => null }, organizationId: 'org_tern', agent: { id: 'agent_ledger' } }
  const choices = ['direct_messages', 'public_channels', 'private_channels']
  const viewOf = (places: readonly string[]) => {
    const answer = { app: {}, reply_places: places, reply_place_choices: choices, can_change_reply_places: true }
    return (
      <WorkspaceProvider value={{} as WorkspaceAccess}>
        <PanelHostProvider value={host as unknown as PanelHost}>
          <ReplyPlaces
            settings={slackSettings(answer)!}
            isSaving={false}
            fieldErrors={{}}
            update={update}
            clearErrors={() => undefined}
          />
        </PanelHostProvider>
      </WorkspaceProvider>
    )
  }
  const { rerender } = render(viewOf(['public_channels']))
  await userEvent.click(page.getByRole('checkbox', { name: 'Direct messages' }))
  rerender(viewOf(['private_channels']))
  await expect.element(page.getByRole('checkbox', { name: 'Public channels' })).not.toBeChecked()
  await userEvent.click(page.getByRole('button', { name: 'Save' }))
  expect(update.mock.lastCall?.[0]).toMatchObject({ reply_places: ['private_channels', 'direct_messages'] })
})
