import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Combobox, ComboboxInput, ComboboxItem, ComboboxList, ComboboxPopup } from '#ui/base/kit/combobox.tsx'
import { RefreshCw } from '#ui/base/kit/icons/registry.ts'
import { FailureText, Text } from '#ui/base/kit/text.tsx'
import { checked, type SlackChannel, slackChannelsPage } from '#ui/state/api/channel-records.ts'
import { usePanelAgent } from '../../../panel/use-panel-agent.ts'
import { createChannelSearch } from './channel-search.ts'

const membershipOf = ({ is_member: isMember, is_private: isPrivate }: SlackChannel): string => {
  const state = isMember
    ? 'Bot is in this channel'
    : isPrivate
      ? 'Invite the bot first'
      : 'Bot will join when published'
  return isPrivate ? `${state} · Private` : state
}

export interface ChannelPickerProps {
  value: SlackChannel | null
  /** Null for all kinds. */
  kind: 'public' | 'private' | null
  emptyText: string
  disabled: boolean
  onChange: (channel: SlackChannel | null) => void
}

/** Finds a channel of the workspace. `kind` is that of the first render. */
export function ChannelPicker({ value, kind, emptyText, disabled, onChange }: ChannelPickerProps) {
  const { api, call } = usePanelAgent()
  const [search] = useState(() =>
    createChannelSearch(async ({ q, cursor, refresh }, signal) => {
      const query = { q, cursor, kind, ...(refresh && { refresh: true }) }
      return checked(slackChannelsPage, await api.integrations.slackChannels({ ...call, query, signal }))
    }),
  )
  useEffect(() => search.close, [search])
  const { channels, hasMore, loading, error } = useSyncExternalStore(search.subscribe, search.getSnapshot)
  const [text, setText] = useState(value ? `#${value.name}` : '')
  /** What the channels are searched for, also while the field names the chosen one. */
  const [typed, setTyped] = useState('')
  const [isOpen, setIsOpen] = useState(false)
  const field = useRef<HTMLInputElement>(null)

  const status = () => {
    if (loading) return channels.length > 0 ? 'Searching your workspace…' : 'Searching Slack channels…'
    if (channels.length > 0) return null
    return error ? 'Channel search is incomplete.' : emptyText
  }
  const failure = error && (
    <div className="flex flex-col items-start gap-1.5 px-2 py-1.5">
      <FailureText className="text-pretty">{error}</FailureText>
      <Button
        variant="outline"
        size="compact"
        disabled={disabled || loading}
        onClick={() => {
          field.current?.focus()
          search.retry()
        }}
      >
        Retry loading channels
      </Button>
    </div>
  )

  return (
    <div className="flex flex-col gap-1">
      <div className="flex items-center gap-1">
        <Combobox<SlackChannel>
          items={channels}
          filter={null}
          value={value}
          disabled={disabled}
          isItemEqualToValue={(one, other) => one.id === other.id}
          itemToStringLabel={({ name }) => `#${name}`}
          inputValue={text}
          onInputValueChange={(next, { reason }) => {
            // The library would empty the field when the list closes without a choice.
            if (reason === 'input-clear' || next === text) return
            setText(next)
            if (reason !== 'input-change' && reason !== 'escape-key') return
            onChange(null)
            setTyped(next)
            search.find(next)
          }}
          open={isOpen}
          onOpenChange={(open) => {
            setIsOpen(open)
            if (open) search.open()
          }}
          onValueChange={(channel) => channel && onChange(channel)}
        >
          <ComboboxInput ref={field} placeholder="Search Slack channels…" className="flex-1" />
          <ComboboxPopup matchAnchorWidth>
            <ComboboxList>
              {(channel: SlackChannel) => (
                <ComboboxItem key={channel.id} value={channel}>
                  <span className="min-w-0 flex-1">
                    <Text truncate>#{channel.name}</Text>
                    <Text size="sm" tone="muted" truncate>
                      {membershipOf(channel)}
                    </Text>
                  </span>
                  {channel.is_slack_connect && <Badge size="sm">Slack Connect</Badge>}
                  {channel.published && (
                    <Badge size="sm" tone="success">
                      Published
                    </Badge>
                  )}
                </ComboboxItem>
              )}
            </ComboboxList>
            {status() && (
              <Text as="p" role="status" size="sm" tone="muted" className="px-3 py-2 text-pretty">
                {status()}
              </Text>
            )}
            {hasMore && !loading && (
              <Button variant="ghost" size="compact" className="m-1 self-start" onClick={search.more}>
                More channels
              </Button>
            )}
            {failure}
          </ComboboxPopup>
        </Combobox>
        <IconButton
          icon={RefreshCw}
          label="Refresh channels"
          disabled={disabled || loading}
          onClick={() => {
            onChange(null)
            setText(typed)
            search.refresh()
            field.current?.focus()
            setIsOpen(true)
          }}
        />
      </div>
      {!isOpen && failure}
    </div>
  )
}
