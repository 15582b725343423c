import { Button } from '#ui/base/kit/button.tsx'
import { SettingsList } from '#ui/base/kit/settings-layout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { PublishedSlackChannel } from '#ui/state/api/channel-records.ts'
import { SwitchRow } from '../as-you-panel.tsx'
import type { SlackFormProps } from './use-slack-update.ts'

const nameOf = ({ id, name }: PublishedSlackChannel) => (name ? `#${name}` : id)

/** The channels in which the agent is published. */
export function PublishedChannels({ settings, isSaving, update }: Omit<SlackFormProps, 'fieldErrors'>) {
  const { channels, can_manage: canManage, can_publish: canPublish } = settings
  const arePaused = !settings.channel_setup_available && channels.some(({ enabled }) => enabled)
  return (
    <section aria-label="Published channels" className="flex flex-col gap-3">
      <Text as="h3" weight="medium">
        Published channels
      </Text>
      {arePaused && (
        <Text as="p" size="sm" tone="warning">
          Channel replies are paused.
        </Text>
      )}
      <SettingsList as="ul" density="compact">
        {channels.map((channel) => (
          <div key={channel.id} className="flex flex-col gap-2">
            <div className="flex min-h-control-sm items-center gap-3">
              <div className="min-w-0 flex-1">
                <Text as="p" weight="medium" truncate>
                  {nameOf(channel)}
                </Text>
                {!channel.enabled && (
                  <Text as="p" size="sm" tone="muted">
                    Disconnected
                  </Text>
                )}
              </div>
              {channel.enabled && (
                <Button
                  variant="outline"
                  size="compact"
                  aria-label={`Disconnect ${nameOf(channel)}`}
                  disabled={isSaving || !canManage}
                  onClick={() => void update({ action: 'disconnect', channel: channel.id })}
                >
                  Disconnect
                </Button>
              )}
            </div>
            <SwitchRow
              title="Allow replies in Slack Connect channels"
              checked={channel.allow_slack_connect}
              disabled={isSaving || !canManage || !canPublish}
              onChange={(isOn) =>
                void update({ action: 'slack_connect', channel: channel.id, allow_slack_connect: isOn })
              }
            />
          </div>
        ))}
      </SettingsList>
    </section>
  )
}
