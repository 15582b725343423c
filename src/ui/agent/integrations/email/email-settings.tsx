import { useState } from 'react'
import { mergeClassNames } from '#ui/base/kit/core/merge-class-names.ts'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { CollapsiblePanel, CollapsibleRoot } from '#ui/base/kit/collapsible.tsx'
import { Icon } from '#ui/base/kit/icon.tsx'
import { Check, Copy, Mail } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { checked, type EmailChannel, emailChannel, emailInbox } from '#ui/state/api/channel-records.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { ChannelFrame } from '../channel-frame.tsx'
import { useCopy } from '../copy-field.tsx'
import { AgentInbox } from './inbox.tsx'
import { useNewestLoad } from './use-newest-load.ts'

/** The agent's own address, and its mail. */
export const EmailSettings = () => (
  <ChannelFrame title="Email" failure="Could not load email." member="email" read={emailChannel}>
    {(channel) => <EmailChannelRow channel={channel} />}
  </ChannelFrame>
)

const EmailTile = () => (
  <span className="grid size-control-lg shrink-0 place-items-center rounded-md bg-white text-neutral-800 ring-1 ring-fg/10">
    <Icon icon={Mail} />
  </span>
)

function EmailChannelRow({ channel }: { channel: EmailChannel }) {
  const { api, call, agent } = usePanelAgent()
  const [isOpen, setIsOpen] = useState(false)
  const { state, load } = useNewestLoad(
    async (signal) => checked(emailInbox, await api.integrations.emailInbox({ ...call, signal })),
    'Could not load the inbox.',
  )
  const toggle = () => {
    setIsOpen(!isOpen)
    if (!isOpen) load()
  }
  return (
    <CollapsibleRoot open={isOpen}>
      <div className="flex min-h-13 items-center gap-3">
        <EmailTile />
        <div className="min-w-0 flex-1">
          <Text as="p" weight="medium">
            Email
          </Text>
          {channel.address ? (
            <EmailAddress address={channel.address} />
          ) : (
            <Text as="p" size="sm" tone="muted">
              {agent.name}’s address is being set up
            </Text>
          )}
        </div>
        {channel.can_read_inbox && (
          <Button variant="outline" size="compact" aria-expanded={isOpen} onClick={toggle}>
            {isOpen ? 'Hide' : 'Inbox'}
          </Button>
        )}
      </div>
      <CollapsiblePanel className="-mx-3 px-1">
        <AgentInbox state={state} onReload={load} />
      </CollapsiblePanel>
    </CollapsibleRoot>
  )
}

function EmailAddress({ address }: { address: string }) {
  const { isCopied, copy } = useCopy()
  return (
    <div className="flex items-center gap-1">
      <Text size="sm" tone="muted" truncate title={address} className="select-all">
        {address}
      </Text>
      <IconButton
        icon={isCopied ? Check : Copy}
        label={isCopied ? 'Email address copied' : 'Copy email address'}
        size="compact-xs"
        className={mergeClassNames('-my-1', isCopied && 'text-tone-success')}
        onClick={() => void copy(address)}
      />
    </div>
  )
}
