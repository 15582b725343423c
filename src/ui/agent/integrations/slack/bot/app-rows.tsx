import { onFirstClick } from '#ui/base/common/first-click.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { ExternalLink } from '#ui/base/kit/icons/registry.ts'
import { SettingsRow, SettingsSection } from '#ui/base/kit/settings-layout.tsx'
import type { SlackSettings } from '#ui/state/api/channel-records.ts'
import { usePanelHost } from '../../../panel/panel-host.ts'
import { type AppActions, settingsPage } from './app-actions.ts'

/** What can be done with a Slack app that exists. */
export function AppRows({ settings, actions }: { settings: SlackSettings; actions: AppActions }) {
  const { openOutside } = usePanelHost()
  const { app, available, account_connected: isConnected, connect_url: connectUrl } = settings
  const { connected, character_url: picture, settings_url: settingsUrl } = app
  const canReconnect = available && isConnected && connectUrl !== undefined
  const hasRows = (connected && (picture || settingsUrl || app.can_configure)) || canReconnect || app.can_disconnect
  if (!hasRows) return null
  const open = (label: string, address: string, isOutside = true) => (
    <Button
      variant="outline"
      size="compact"
      trailingIcon={isOutside ? ExternalLink : undefined}
      onClick={onFirstClick(() => openOutside(address))}
    >
      {label}
    </Button>
  )
  const general = settingsPage(app, 'general')
  return (
    <SettingsSection title="Slack app">
      {connected && picture && (
        <SettingsRow title="Agent picture" description="Upload it in Slack under Display Information.">
          {open('Download', picture, false)}
          {general && open('Open', general)}
        </SettingsRow>
      )}
      {connected && settingsUrl && (
        <SettingsRow title="Slack app settings" description="Events, permissions and display information.">
          {open('Open', settingsUrl)}
        </SettingsRow>
      )}
      {connected && app.can_configure && (
        <SettingsRow title="Bot credentials" description="Replace the bot token and signing secret.">
          <Button variant="outline" size="compact" disabled={actions.isSaving} onClick={actions.replace}>
            Replace
          </Button>
        </SettingsRow>
      )}
      {canReconnect && (
        <SettingsRow
          title="Workspace connection"
          description={`Reconnect ${settings.workspace_name ?? 'Slack'} for new permissions.`}
        >
          {open('Reconnect', connectUrl, false)}
        </SettingsRow>
      )}
      {app.can_disconnect && (
        <SettingsRow title="Disconnect bot" description="Stops its replies and channel publications.">
          <Button variant="danger" size="compact" disabled={actions.isSaving} onClick={actions.disconnect}>
            Disconnect
          </Button>
        </SettingsRow>
      )}
    </SettingsSection>
  )
}
