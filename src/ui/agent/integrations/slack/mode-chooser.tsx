import type { ReactNode } from 'react'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { Avatar } from '#ui/base/kit/avatar.tsx'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { UserRound } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { ToggleGroup, ToggleGroupItem } from '#ui/base/kit/toggle-group.tsx'
import type { SlackAsYou } from '#ui/state/api/channel-records.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import type { SlackWay } from './summary.ts'

export interface ModeChooserProps {
  asYou: SlackAsYou
  way: SlackWay | null
  isDisabled: boolean
  onChoose: (way: SlackWay) => void
}

/** Whose name stands above the agent's messages in Slack. */
export function ModeChooser({ asYou, way, isDisabled, onChoose }: ModeChooserProps) {
  const { agent } = usePanelAgent()
  const { account, owner_name: owner, can_manage: isTheirs } = asYou
  const other = !isTheirs && owner ? owner : null
  const marks = {
    bot: <AgentAvatar agent={agent} className="size-8" />,
    you: account ? (
      <Avatar name={account.name} shape="rounded" />
    ) : (
      <span className="grid size-8 place-items-center rounded-md bg-selected text-fg-muted">
        <Icon icon={UserRound} />
      </span>
    ),
  }
  return (
    <div className="flex flex-col gap-4">
      <ToggleGroup
        variant="card"
        columns={2}
        aria-label={`How ${agent.name} uses Slack`}
        value={way ? [way] : []}
        disabled={isDisabled}
        onValueChange={([next]) => {
          // A press on the chosen card would leave none.
          const chosen = (next as SlackWay | undefined) ?? way
          if (chosen) onChoose(chosen)
        }}
      >
        <Choice
          way="bot"
          mark={marks.bot}
          title={`As ${agent.name}`}
          text="Its own bot your team can mention. Needs a Slack admin."
        />
        <Choice
          way="you"
          mark={marks.you}
          title={other ? `As ${other}` : 'As you'}
          text={other ? `Posts with ${other}’s Slack account.` : 'Posts with your Slack account. Just sign in.'}
        />
      </ToggleGroup>
      {way && (
        <div aria-hidden>
          <Text as="p" size="sm" tone="subtle" className="pb-1.5">
            How it looks in Slack
          </Text>
          <div className="flex gap-2.5 rounded-lg border border-line bg-raised p-3">
            {marks[way]}
            <div className="min-w-0 flex-1">
              <p className="flex items-center gap-1.5">
                <Text weight="semibold" truncate>
                  {way === 'bot' ? agent.name : (account?.name ?? owner ?? 'You')}
                </Text>
                {way === 'bot' && <Badge size="sm">APP</Badge>}
                <Text size="sm" tone="subtle" className="shrink-0">
                  09:33
                </Text>
              </p>
              <Text as="p">Release 2026.11 is out. Notes are in #releases.</Text>
              {way === 'you' && asYou.show_sent_using && (
                <Text as="p" size="sm" tone="subtle">
                  Sent using Quillmar
                </Text>
              )}
            </div>
          </div>
        </div>
      )}
    </div>
  )
}

interface ChoiceProps {
  way: SlackWay
  mark: ReactNode
  title: string
  text: string
}

const Choice = ({ way, mark, title, text }: ChoiceProps) => (
  <ToggleGroupItem value={way} className="p-3">
    {mark}
    <span className="flex flex-col gap-0.5">
      <Text weight="medium" breakWords>
        {title}
      </Text>
      <Text size="sm" tone="muted" className="text-pretty">
        {text}
      </Text>
    </span>
  </ToggleGroupItem>
)
