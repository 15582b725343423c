import { useState } from 'react'
import { Button } from '#ui/base/kit/button.tsx'
import { SettingsList } from '#ui/base/kit/settings-layout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { RelayPage, RelayParticipant } from '#ui/state/api/relay-page.ts'
import type { LocalThreadRow } from '../local-thread/local-thread-view.tsx'
import type { MessageOwner } from './message-draft.ts'
import { RelayMessageForm } from './message-form.tsx'

export interface RelayParticipantsProps {
  page: RelayPage
  /** Without it, the person may only look. */
  owner: MessageOwner | null
  nameOf: (name: string) => string
  onSent: () => void
  onOpenThread: (thread: LocalThreadRow) => void
}

function detailOf({ name, status, thread }: RelayParticipant, title: string): string {
  const program = thread && (thread.provider === 'claude' ? 'Claude Code' : 'Codex')
  return [program, thread?.device_name, status, name !== title && name].filter(Boolean).join(' · ')
}

/** Everybody who takes part in the relay of the agent. */
export function RelayParticipants({
  page: { agents = [], participant },
  owner,
  nameOf,
  onSent,
  onOpenThread,
}: RelayParticipantsProps) {
  const [addressed, setAddressed] = useState<string | null>(null)
  /** Whose form was closed: its button gets the focus back. */
  const [left, setLeft] = useState<string | null>(null)
  return (
    <SettingsList as="ul" density="compact">
      {agents.map((agent) => {
        const title = agent.thread?.title ?? nameOf(agent.name)
        return (
          <div key={agent.name} className="flex flex-col gap-2">
            <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5">
              <div className="min-w-36 flex-1">
                <Text as="p" weight="medium" truncate title={title}>
                  {title}
                </Text>
                <Text as="p" size="sm" tone="muted" breakWords>
                  {detailOf(agent, title)}
                </Text>
              </div>
              <div className="flex gap-1.5 empty:hidden">
                {agent.thread && (
                  <Button
                    variant="ghost"
                    size="compact"
                    aria-label={`Open thread ${title}`}
                    data-thread={agent.thread.id}
                    onClick={() => onOpenThread({ provider: 'codex', device_name: '', ...agent.thread!, title })}
                  >
                    Open thread
                  </Button>
                )}
                {owner && agent.name !== participant && agent.name !== addressed && (
                  <Button
                    variant="outline"
                    size="compact"
                    aria-label={`Message ${title}`}
                    autoFocus={agent.name === left}
                    onClick={() => setAddressed(agent.name)}
                  >
                    Message
                  </Button>
                )}
              </div>
            </div>
            {owner && agent.name === addressed && (
              <RelayMessageForm
                owner={owner}
                target={agent.name}
                title={title}
                canSteer={agent.thread?.can_steer === true}
                onClose={() => {
                  setLeft(addressed)
                  setAddressed(null)
                }}
                onSent={() => {
                  setAddressed(null)
                  onSent()
                }}
              />
            )}
          </div>
        )
      })}
    </SettingsList>
  )
}
