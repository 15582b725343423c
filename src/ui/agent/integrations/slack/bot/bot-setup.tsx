import { onFirstClick } from '#ui/base/common/first-click.ts'
import { Button } from '#ui/base/kit/button.tsx'
import type { SlackSettings } from '#ui/state/api/channel-records.ts'
import { usePanelHost } from '../../../panel/panel-host.ts'
import { AppSteps } from './app-steps.tsx'
import { PinnedError } from './pinned-error.tsx'
import { PublishForm } from './publish-form.tsx'
import { PublishedChannels } from './published-channels.tsx'
import { ReplyPlaces } from './reply-places.tsx'
import { useSlackUpdate } from './use-slack-update.ts'

/** The agent's own bot in Slack: its app, where it replies and what it is published in. */
export function BotSetup({ settings }: { settings: SlackSettings }) {
  const { openOutside } = usePanelHost()
  const { pending, error, fieldErrors, clearErrors, update, updateCount } = useSlackUpdate()
  const { available, account_connected: isConnected, connect_url: connectUrl, reply_places: places } = settings
  const repliesInChannels = places.includes('public_channels') || places.includes('private_channels')
  const shared = { settings, isSaving: pending, fieldErrors, update }
  return (
    <div className="flex flex-col gap-6">
      {available && !isConnected && connectUrl && (
        <Button variant="primary" className="self-start" onClick={onFirstClick(() => openOutside(connectUrl))}>
          {settings.workspace_name ? 'Connect Slack Account' : 'Set Up Slack'}
        </Button>
      )}
      <AppSteps settings={settings}>
        {settings.channel_setup_available && (
          <>
            <ReplyPlaces {...shared} clearErrors={clearErrors} />
            {repliesInChannels && <PublishForm {...shared} clearErrors={clearErrors} updateCount={updateCount} />}
          </>
        )}
        <PinnedError error={error} />
        {settings.channels.length > 0 && <PublishedChannels {...shared} />}
      </AppSteps>
    </div>
  )
}
