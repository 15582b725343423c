import { type FormEvent, useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Field, FieldError } from '#ui/base/kit/field.tsx'
import { Input } from '#ui/base/kit/input.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { SlackChannel } from '#ui/state/api/channel-records.ts'
import { usePanelAgent } from '../../../panel/use-panel-agent.ts'
import { SwitchRow } from '../as-you-panel.tsx'
import { ChannelPicker } from './channel-picker.tsx'
import { channelKind, InviteCommand } from './reply-places.tsx'
import { botMention, type SlackFormProps } from './use-slack-update.ts'

function emptyTextFor(kind: ReturnType<typeof channelKind>, mention: string): string {
  if (kind === 'public') return 'No public channels match your search.'
  const what = kind === 'private' ? 'No private channels match.' : 'No channels match.'
  return `${what} A private channel shows once ${mention} is in it: invite it, then refresh.`
}

/** Publishes the agent in one channel. */
export function PublishForm({
  settings,
  isSaving,
  fieldErrors,
  update,
  clearErrors,
  updateCount,
}: SlackFormProps & { clearErrors: () => void; updateCount: number }) {
  const { agent } = usePanelAgent()
  const { reply_places: places, can_publish: canPublish, app } = settings
  const [handle, setHandle] = useState(settings.handle)
  const [emoji, setEmoji] = useState(settings.icon_emoji)
  const [channel, setChannel] = useState<SlackChannel | null>(null)
  const [allowsOutside, setAllowsOutside] = useState(false)
  const [knownCount, setKnownCount] = useState(updateCount)
  if (knownCount !== updateCount) {
    setKnownCount(updateCount)
    setChannel(null)
    setAllowsOutside(false)
  }
  const mention = botMention(settings)
  const kind = channelKind(settings)
  const repliesInPrivate = places.includes('private_channels')
  const isOutside = channel?.is_slack_connect ?? false

  function choose(next: SlackChannel | null) {
    setChannel(next)
    setAllowsOutside(false)
    clearErrors()
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    if (!channel) return
    void update({
      action: 'connect',
      channel: channel.id,
      handle: app.prepared ? settings.handle : handle,
      icon_emoji: app.configured ? settings.icon_emoji : emoji,
      allow_slack_connect: allowsOutside,
    })
  }

  const help = () => {
    if (channel)
      return channel.is_member
        ? `${mention} is already in #${channel.name}.`
        : `${mention} joins the channel when you publish.`
    return repliesInPrivate
      ? `Private channel missing? Invite ${mention} in Slack, then refresh.`
      : `${mention} joins the channel when you publish.`
  }

  return (
    <form aria-label={`Publish ${agent.name} in a channel`} onSubmit={submit} className="flex flex-col gap-4">
      {!app.configured && (
        <>
          <Field
            label="Agent handle"
            description={settings.mention_id && `Reserved as @${settings.handle}. Mention ID: ${settings.mention_id}.`}
            error={fieldErrors.handle?.join(', ')}
          >
            <Input
              required
              maxLength={80}
              value={handle}
              disabled={isSaving || !settings.can_edit_handle}
              onValueChange={setHandle}
            />
          </Field>
          <Field label="Agent emoji" error={fieldErrors.icon_emoji?.join(', ')}>
            <Input
              required
              maxLength={100}
              placeholder=":robot_face:"
              value={emoji}
              disabled={isSaving || !canPublish}
              onValueChange={setEmoji}
            />
          </Field>
        </>
      )}
      {repliesInPrivate && !places.includes('all_channels') && (
        <>
          <Text as="p" size="sm" tone="muted" className="text-pretty">
            A private channel shows here only once {mention} is in it. Send this in the channel in Slack, then refresh
            the list.
          </Text>
          <InviteCommand mention={mention} />
        </>
      )}
      <Field label="Channel" error={fieldErrors.channel?.join(', ')}>
        <ChannelPicker
          // Each change may be one to the channels that it has found.
          key={`${kind} ${updateCount}`}
          value={channel}
          kind={kind}
          emptyText={emptyTextFor(kind, mention)}
          disabled={isSaving || !canPublish}
          onChange={choose}
        />
        <Text as="p" size="sm" tone="muted" className="text-pretty">
          {help()}
        </Text>
      </Field>
      {(isOutside || fieldErrors.allow_slack_connect) && (
        <>
          <SwitchRow
            title="Let people outside your company see its replies"
            checked={allowsOutside}
            disabled={isSaving || !canPublish}
            onChange={setAllowsOutside}
          />
          <FieldError>{fieldErrors.allow_slack_connect?.join(', ')}</FieldError>
        </>
      )}
      <Button
        type="submit"
        variant="primary"
        busy={isSaving}
        disabled={!canPublish || !channel || (isOutside && !allowsOutside)}
        className="self-start"
      >
        {isSaving ? 'Publishing…' : 'Publish'}
      </Button>
    </form>
  )
}
