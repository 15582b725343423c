import { type FormEvent, useState } from 'react'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Field } from '#ui/base/kit/field.tsx'
import { ExternalLink } from '#ui/base/kit/icons/registry.ts'
import { Input } from '#ui/base/kit/input.tsx'
import { Link } from '#ui/base/kit/link.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { SlackApp, SlackSettings } from '#ui/state/api/channel-records.ts'
import { usePanelHost } from '../../../panel/panel-host.ts'
import { CopyField } from '../../copy-field.tsx'
import { type AppActions, settingsPage } from './app-actions.ts'
import { CredentialGuide, SlackGuideImage } from './guides.tsx'

interface StepContentProps {
  app: SlackApp
  actions: AppActions
}

export const PrepareStep = ({ app, actions }: StepContentProps) => (
  <Button
    variant="primary"
    busy={actions.isSaving}
    disabled={!app.can_configure}
    className="self-start"
    onClick={actions.prepare}
  >
    {actions.isSaving ? 'Preparing…' : 'Prepare'}
  </Button>
)

function PageName({ name, address }: { name: string; address: string | null }) {
  return address ? (
    <Link external href={address}>
      {name}
    </Link>
  ) : (
    name
  )
}

/** The token and the secret live in these fields only, and are gone when the service has them. */
export function CredentialsStep({
  settings,
  actions,
  isReplacing,
}: {
  settings: SlackSettings
  actions: AppActions
  isReplacing: boolean
}) {
  const { openOutside } = usePanelHost()
  const { app } = settings
  const [token, setToken] = useState('')
  const [secret, setSecret] = useState('')
  const { isSaving, fieldErrors } = actions
  const isLocked = isSaving || !app.can_configure
  const { setup_url: setupUrl } = app
  return (
    <>
      {!app.configured && (
        <>
          <Text as="p" tone="muted" className="text-pretty">
            In Slack, choose {settings.workspace_name ?? 'your workspace'} and select Create. Then open OAuth &
            Permissions and choose Install to Workspace.
          </Text>
          {setupUrl && (
            <Button
              variant="outline"
              trailingIcon={ExternalLink}
              className="self-start"
              onClick={onFirstClick(() => openOutside(setupUrl))}
            >
              Create app in Slack
            </Button>
          )}
        </>
      )}
      <form
        aria-label="Slack credentials"
        onSubmit={(event: FormEvent) => {
          event.preventDefault()
          actions.connect({ bot_token: token, signing_secret: secret })
        }}
        className="flex flex-col gap-4"
      >
        <Field label="Bot User OAuth Token" error={fieldErrors.bot_token?.join(', ')}>
          <Input
            required
            type="password"
            autoComplete="off"
            value={token}
            disabled={isLocked}
            onValueChange={setToken}
          />
          <Text as="p" size="sm" tone="muted">
            <PageName name="OAuth & Permissions" address={settingsPage(app, 'oauth')} /> → OAuth Tokens. It begins with
            xoxb-.
          </Text>
        </Field>
        <Field label="Signing secret" error={fieldErrors.signing_secret?.join(', ')}>
          <Input
            required
            type="password"
            autoComplete="off"
            value={secret}
            disabled={isLocked}
            onValueChange={setSecret}
          />
          <Text as="p" size="sm" tone="muted">
            <PageName name="Basic Information" address={settingsPage(app, 'general')} /> → App Credentials. Not the
            Client Secret.
          </Text>
        </Field>
        <div className="flex flex-wrap gap-2">
          <Button type="submit" variant="primary" busy={isSaving} disabled={!app.can_configure}>
            {isSaving ? 'Connecting…' : app.configured ? 'Save replacement credentials' : 'Connect bot'}
          </Button>
          {isReplacing && (
            <Button variant="ghost" disabled={isSaving} onClick={actions.cancelReplacing}>
              Cancel
            </Button>
          )}
        </div>
      </form>
      <CredentialGuide />
    </>
  )
}

export function EventsStep({ app, actions }: StepContentProps) {
  const { openOutside } = usePanelHost()
  const eventsPage = settingsPage(app, 'event-subscriptions')
  return (
    <>
      <Text as="p" tone="muted" className="text-pretty">
        In your Slack app, open Event Subscriptions, turn on Enable Events and paste this Request URL. Select Retry
        until Slack shows Verified, subscribe to the member_joined_channel bot event, and save.
      </Text>
      {app.event_url && <CopyField label="Request URL" value={app.event_url} />}
      <div className="flex flex-wrap gap-2">
        <Button
          variant="primary"
          busy={actions.check === 'running'}
          disabled={actions.isSaving}
          onClick={actions.checkConnection}
        >
          Check connection
        </Button>
        {eventsPage && (
          <Button variant="outline" trailingIcon={ExternalLink} onClick={onFirstClick(() => openOutside(eventsPage))}>
            Open Event Subscriptions
          </Button>
        )}
        {app.can_configure && (
          <Button variant="ghost" disabled={actions.isSaving} onClick={actions.replace}>
            Replace credentials
          </Button>
        )}
      </div>
      {actions.check === 'unverified' && (
        <Text as="p" role="status" size="sm" tone="muted">
          Slack has not verified the events yet.
        </Text>
      )}
      <SlackGuideImage guide="event-subscriptions" />
    </>
  )
}
