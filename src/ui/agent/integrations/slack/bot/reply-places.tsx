import { useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { Checkbox } from '#ui/base/kit/checkbox.tsx'
import { FieldError } from '#ui/base/kit/field.tsx'
import type { IconSource } from '#ui/base/kit/icon-slot.tsx'
import { IconSlot } from '#ui/base/kit/icon-slot.tsx'
import { Globe, Layers, Lock, MessageSquare } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { SlackSettings } from '#ui/state/api/channel-records.ts'
import { usePanelAgent } from '../../../panel/use-panel-agent.ts'
import { CopyField } from '../../copy-field.tsx'
import { botMention, type SlackFormProps } from './use-slack-update.ts'

interface ReplyPlace {
  readonly title: string
  readonly icon: IconSource
  description(agent: string, mention: string): string
}

const replyPlaces: Readonly<Record<string, ReplyPlace>> = {
  direct_messages: {
    title: 'Direct messages',
    icon: MessageSquare,
    description: (agent) => `People message ${agent} one to one.`,
  },
  public_channels: {
    title: 'Public channels',
    icon: Globe,
    description: () => 'Anyone in the channel sees its replies.',
  },
  private_channels: {
    title: 'Private channels',
    icon: Lock,
    description: () => 'Only channel members see its replies.',
  },
  all_channels: {
    title: 'All channels the bot is in',
    icon: Layers,
    description: (_, mention) => `Replies wherever ${mention} is a member, without publishing each channel.`,
  },
}

/** Which channels the agent replies in; null for all kinds. */
export function channelKind({ reply_places: places }: SlackSettings): 'public' | 'private' | null {
  if (!places.includes('private_channels')) return 'public'
  return places.includes('public_channels') ? null : 'private'
}

const noChanges: ReadonlyMap<string, boolean> = new Map()

/** Where the bot answers. A choice counts once it is saved. */
export function ReplyPlaces({
  settings,
  isSaving,
  fieldErrors,
  update,
  clearErrors,
}: SlackFormProps & { clearErrors: () => void }) {
  const { agent } = usePanelAgent()
  const { reply_places: saved, can_change_reply_places: canChange } = settings
  /** Only what the person has changed: somebody else may change the others meanwhile. */
  const [changes, setChanges] = useState(noChanges)
  const changed = [...changes].filter(([place, isOn]) => saved.includes(place) !== isOn)
  const shown = changed.reduce<readonly string[]>(
    (places, [place, isOn]) => (isOn ? [...places, place] : places.filter((other) => other !== place)),
    saved,
  )
  const mention = botMention(settings)
  const kind = channelKind(settings)

  function toggle(place: string, isOn: boolean) {
    const next = new Map(changes).set(place, isOn)
    if (saved.includes(place) === isOn) next.delete(place)
    setChanges(next)
    clearErrors()
  }

  return (
    <section aria-label={`Where should ${agent.name} reply?`} className="flex flex-col gap-3">
      <Text as="h3" weight="medium">
        Where should {agent.name} reply?
      </Text>
      <div className="flex flex-col gap-2">
        {settings.reply_place_choices
          .filter((place) => Object.hasOwn(replyPlaces, place))
          .map((place) => {
            const { title, icon, description } = replyPlaces[place]!
            return (
              <label
                key={place}
                className="flex cursor-pointer items-start gap-3 rounded-lg border border-line p-3 has-data-checked:border-fg has-data-disabled:cursor-not-allowed"
              >
                <span className="pt-0.5 text-fg-muted">
                  <IconSlot icon={icon} />
                </span>
                <span className="flex min-w-0 flex-1 flex-col">
                  <Text weight="medium">{title}</Text>
                  <Text size="sm" tone="muted" className="text-pretty">
                    {description(agent.name, mention)}
                  </Text>
                </span>
                <Checkbox
                  aria-label={title}
                  checked={shown.includes(place)}
                  disabled={isSaving || !canChange}
                  onCheckedChange={(isOn) => toggle(place, isOn)}
                />
              </label>
            )
          })}
      </div>
      <FieldError>{fieldErrors.reply_places?.join(', ')}</FieldError>
      {changed.length > 0 && (
        <div className="flex gap-2">
          <Button
            variant="primary"
            size="compact"
            busy={isSaving}
            disabled={!canChange}
            onClick={() =>
              void update({ action: 'reply_places', reply_places: shown }).then(
                (isDone) => isDone && setChanges(noChanges),
              )
            }
          >
            {isSaving ? 'Saving…' : 'Save'}
          </Button>
          <Button
            variant="ghost"
            size="compact"
            disabled={isSaving}
            onClick={() => {
              setChanges(noChanges)
              clearErrors()
            }}
          >
            Cancel
          </Button>
        </div>
      )}
      {saved.includes('direct_messages') && (
        <Text as="p" size="sm" tone="muted" className="text-pretty">
          For direct messages, open {agent.name} under Apps in Slack and send it a message.
        </Text>
      )}
      {saved.includes('all_channels') && (
        <>
          <Text as="p" size="sm" tone="muted" className="text-pretty">
            {agent.name} replies in every {kind && `${kind} `}channel {mention} is in. To add it to one, send this in
            that channel. Publish a channel below only to let people outside your company see its replies.
          </Text>
          <InviteCommand mention={mention} />
        </>
      )}
    </section>
  )
}

export const InviteCommand = ({ mention }: { mention: string }) => (
  <CopyField label="Invite command" value={`/invite ${mention}`} />
)
