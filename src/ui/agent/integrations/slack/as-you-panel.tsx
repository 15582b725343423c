import { useId } from 'react'
import { onFirstClick } from '#ui/base/common/first-click.ts'
import { Avatar } from '#ui/base/kit/avatar.tsx'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { SettingsRow } from '#ui/base/kit/settings-layout.tsx'
import { Switch } from '#ui/base/kit/switch.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { SlackAsYou, SlackSettings } from '#ui/state/api/channel-records.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { slackWorkspace } from './summary.ts'
import type { AsYouControl } from './use-as-you.ts'

function noticeOf({ available, can_manage: isTheirs, owner_name: owner, account }: SlackAsYou, agent: string) {
  if (available) {
    if (!isTheirs) return () => `${owner ?? 'The agent’s owner'} manages how ${agent} posts as them.`
    return (isSignInOpen: boolean) =>
      !account && isSignInOpen ? 'Finish signing in to Slack in the window that opened, then check again.' : null
  }
  const only = 'Your organization lets shared agents use only team accounts'
  return () =>
    isTheirs
      ? `${only}. Make ${agent} private to post as you.`
      : `${only}, so ${agent} can’t post as ${owner ?? 'its owner'}.`
}

export interface AsYouPanelProps {
  settings: SlackSettings
  asYou: SlackAsYou
  control: AsYouControl
}

/** The Slack account with which the agent posts. */
export function AsYouPanel({ settings, asYou, control }: AsYouPanelProps) {
  const { agent } = usePanelAgent()
  const { account, can_manage: isTheirs, available, owner_name: owner } = asYou
  const { pending, isSignInOpen, error } = control
  const isLocked = pending || !isTheirs || !available
  const notice = noticeOf(asYou, agent.name)(isSignInOpen)
  return (
    <div className="flex flex-col gap-4">
      {account ? (
        <>
          <div className="flex items-center gap-3 rounded-lg border border-line p-3">
            <Avatar name={account.name} shape="rounded" />
            <div className="min-w-0 flex-1">
              <Text as="p" weight="medium" truncate>
                {account.name}
              </Text>
              <Text as="p" size="sm" tone="muted" truncate>
                {slackWorkspace(settings)} · Connected
              </Text>
            </div>
            {isTheirs && (
              <Button variant="outline" size="compact" disabled={pending} onClick={control.disconnect}>
                Disconnect
              </Button>
            )}
          </div>
          <SwitchRow
            title="Ask before sending"
            description="You approve each message first."
            checked={asYou.confirm_before_sending}
            disabled={isLocked}
            onChange={(isOn) => control.change({ confirm_before_sending: isOn })}
          />
          <SwitchRow
            title="Show “Sent using Quillmar”"
            description="Added under each message it sends."
            checked={asYou.show_sent_using}
            disabled={isLocked}
            onChange={(isOn) => control.change({ show_sent_using: isOn })}
          />
        </>
      ) : (
        <>
          <Text as="p" tone="muted">
            {isTheirs
              ? `${agent.name} sees what you can see in Slack and posts under your name.`
              : `${agent.name} is not connected to ${owner ?? 'its owner'}’s Slack account.`}
          </Text>
          {isTheirs && available && (
            <div className="flex flex-wrap gap-2">
              <Button variant="primary" busy={pending} onClick={onFirstClick(control.connect)}>
                {pending ? 'Opening Slack…' : isSignInOpen ? 'Sign in again' : 'Connect your Slack account'}
              </Button>
              {isSignInOpen && (
                <Button variant="outline" disabled={pending} onClick={control.checkAgain}>
                  Check again
                </Button>
              )}
            </div>
          )}
        </>
      )}
      {notice && (
        <Text as="p" role="status" size="sm" tone="muted" className="text-pretty">
          {notice}
        </Text>
      )}
      {error && <Callout tone="danger" description={error} />}
    </div>
  )
}

interface SwitchRowProps {
  title: string
  description?: string
  checked: boolean
  disabled: boolean
  onChange: (isOn: boolean) => void
}

export function SwitchRow({ title, description, checked, disabled, onChange }: SwitchRowProps) {
  const id = useId()
  return (
    <SettingsRow title={title} description={description} htmlFor={id}>
      <Switch tone="neutral" id={id} checked={checked} disabled={disabled} onCheckedChange={onChange} />
    </SettingsRow>
  )
}
