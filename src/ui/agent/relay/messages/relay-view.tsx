import { Fragment, useState } from 'react'
import { counted } from '#ui/base/common/counted.ts'
import { useRecordControl } from '#ui/base/common/record-control.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { ArrowLeft, RefreshCw } from '#ui/base/kit/icons/registry.ts'
import { ListItem } from '#ui/base/kit/list-item.tsx'
import { SegmentedControl } from '#ui/base/kit/segmented-control.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { RelayPage, RelayView } from '#ui/state/api/relay-page.ts'
import { useShell } from '#ui/state/workspace-context.ts'
import { PanelCover } from '../../panel/panel-cover.tsx'
import { usePanelHost } from '../../panel/panel-host.ts'
import { usePanelAgent } from '../../panel/use-panel-agent.ts'
import { type LocalThreadRow, LocalThreadView } from '../local-thread/local-thread-view.tsx'
import { RelayManagementPanel } from '../commands/management-panel.tsx'
import type { MessageOwner } from './message-draft.ts'
import { RelayMessageForm } from './message-form.tsx'
import { RelayMessageItem } from './message-item.tsx'
import { RelayParticipants } from './participants.tsx'
import { type ControlSection, controlSections, mergeRelayPages, sectionOf } from './relay-pages.ts'

interface Selection {
  readonly view: RelayView
  readonly target?: string
}

const noActions: readonly never[] = []

/** Where channels and groups are made and changed. */
const isManaged = (view: RelayView) => view === 'channels' || view === 'conversations' || view === 'channel'

/** What an agent and the coding agents say to each other. Looking marks nothing as read. */
export function RelayControl() {
  const { agent } = usePanelAgent()
  const viewerId = useShell(({ session }) => (session.state === 'signed_in' ? session.userId : null))
  // The panel may still stand here after Control was turned off for the agent.
  return agent.local_agent_control_available && viewerId !== null ? <Control viewerId={viewerId} /> : null
}

function Control({ viewerId }: { viewerId: string }) {
  const { openLink } = usePanelHost()
  const { api, data: cache, call, agent } = usePanelAgent()
  const [selection, setSelection] = useState<Selection>({ view: 'agents' })
  const [thread, setThread] = useState<LocalThreadRow | null>(null)
  const { data, loading, error, control } = useRecordControl<RelayPage>(
    (signal) => api.relay.inspect({ ...call, query: { view: 'agents' }, signal }),
    'Control could not be loaded. Try again.',
  )
  const page = data?.view === selection.view && (data.target ?? '') === (selection.target ?? '') ? data : null

  const show = (next: Selection) => {
    setSelection(next)
    void control.load((signal) => api.relay.inspect({ ...call, query: { ...next }, signal }))
  }
  const more = page && (['cursor', 'after', 'before'] as const).find((mark) => page[mark])
  const showMore = () =>
    void control.load(async (signal, shown) =>
      mergeRelayPages(
        shown,
        await api.relay.inspect({ ...call, query: { ...selection, [more!]: page![more!] }, signal }),
      ),
    )

  const closeThread = () => {
    setThread(null)
    const button = `[data-thread="${CSS.escape(thread?.id ?? '')}"]`
    requestAnimationFrame(() => document.querySelector<HTMLElement>(button)?.focus())
  }

  const owner: MessageOwner | null =
    page && page.requester_id === viewerId ? { ...call, requesterId: viewerId, scope: page.scope_key } : null
  const nameOf = (name: string) => (name === 'v2-agent' ? agent.name : name === page?.participant ? 'You' : name)
  const section = sectionOf(selection.view)
  const isPlace = selection.view !== section
  const lists = page && [page.agents, page.channels, page.conversations, page.messages]
  const isEmpty = lists && !page.parent && !lists.some((list) => list?.length)

  return (
    <section aria-label="Agent Control" className="flex flex-col gap-4">
      <div className="flex items-center gap-2">
        <Text as="p" tone="muted" className="flex-1">
          Your agent’s conversations with coding agents
        </Text>
        <IconButton
          icon={RefreshCw}
          size="compact"
          label="Refresh Control"
          disabled={loading}
          onClick={() => show(selection)}
        />
      </div>
      <SegmentedControl<ControlSection>
        aria-label="Control view"
        size="sm"
        block
        value={section}
        options={controlSections.map(({ view, label }) => ({ value: view, label }))}
        onValueChange={(view) => show({ view })}
      />
      {isPlace && (
        <PlaceHeader selection={selection} page={page} nameOf={nameOf} onBack={() => show({ view: section })} />
      )}
      {error && <Callout tone="danger" description={error} />}
      {page && owner && isManaged(page.view) && (
        <RelayManagementPanel
          key={JSON.stringify([owner, page.view, page.target])}
          owner={owner}
          operations={api.relay.message(owner)}
          actions={page.management_actions ?? noActions}
          place={[page.view, page.target ?? '']}
          onDone={() => show(selection)}
        />
      )}
      {!page && loading && (
        <Text as="p" role="status" tone="muted">
          Loading Control…
        </Text>
      )}
      {page?.agents && (
        <RelayParticipants
          page={page}
          owner={owner}
          nameOf={nameOf}
          onSent={() => show({ view: 'conversations' })}
          onOpenThread={setThread}
        />
      )}
      {page?.channels && (
        <div className="-mx-2">
          {page.channels.map(({ id, name, topic, is_archived }) => (
            <ListItem
              key={id}
              density="panel"
              title={<span className="text-ui-md">#{name}</span>}
              description={topic}
              trailing={is_archived && <Badge size="sm">Archived</Badge>}
              onClick={() => show({ view: 'channel', target: name })}
            />
          ))}
        </div>
      )}
      {page?.conversations?.map(({ id, name, participants, last_message, message_count, management_actions }) => (
        <Fragment key={id}>
          <div className="-mx-2">
            <ListItem
              density="panel"
              title={<span className="text-ui-md">{name || participants.map(nameOf).join(', ')}</span>}
              description={last_message?.text}
              trailing={<Text size="sm">{counted(message_count, 'message')}</Text>}
              onClick={() => show({ view: 'dm', target: id })}
            />
          </div>
          {owner && (
            <RelayManagementPanel
              key={JSON.stringify(owner)}
              owner={owner}
              operations={api.relay.message(owner)}
              actions={management_actions ?? noActions}
              place={['group', id]}
              onDone={() => show(selection)}
            />
          )}
        </Fragment>
      ))}
      {page?.parent && <RelayMessageItem message={page.parent} nameOf={nameOf} />}
      {page?.messages?.map((message) => (
        <RelayMessageItem
          key={message.id}
          message={message}
          nameOf={nameOf}
          onReplies={page.view === 'channel' ? () => show({ view: 'thread', target: message.id }) : undefined}
        />
      ))}
      {isEmpty && (
        <EmptyState title="No activity yet" description="Agent conversations and shared messages will appear here." />
      )}
      {more && (
        <Button variant="ghost" size="compact" disabled={loading} onClick={showMore}>
          {selection.view === 'thread' ? 'More replies' : page?.messages ? 'Older messages' : 'Load more'}
        </Button>
      )}
      {page?.message_target && owner && (
        <RelayMessageForm
          key={JSON.stringify(page.message_target)}
          owner={owner}
          target={page.message_target}
          title={page.view === 'channel' ? `#${page.target}` : page.view === 'thread' ? 'replies' : 'conversation'}
          canSteer={page.view === 'channel' && page.channel_steering_available === true}
          onSent={() => show(selection)}
        />
      )}
      <Text as="p" size="sm" tone="subtle">
        Viewing does not mark messages as read. Use Threads to continue or stop a coding agent.
      </Text>
      {thread && (
        <PanelCover>
          <LocalThreadView
            key={thread.id}
            data={cache}
            {...call}
            viewerId={viewerId}
            thread={thread}
            cameFrom="Control"
            onBack={closeThread}
            onOpenLink={openLink}
          />
        </PanelCover>
      )}
    </section>
  )
}

interface PlaceHeaderProps {
  selection: Selection
  page: RelayPage | null
  nameOf: (name: string) => string
  onBack: () => void
}

function PlaceHeader({ selection: { view, target }, page, nameOf, onBack }: PlaceHeaderProps) {
  const channel = page?.channel
  const titles: Partial<Record<RelayView, string>> = { thread: 'Replies', dm: 'Direct conversation' }
  return (
    <div className="flex flex-col gap-1">
      <div className="flex items-center gap-2">
        <IconButton icon={ArrowLeft} size="compact" label="Back" onClick={onBack} />
        <Text as="h3" weight="medium" truncate className="flex-1">
          {titles[view] ?? `#${channel?.name ?? target}`}
        </Text>
        {channel?.is_archived && <Badge size="sm">Archived</Badge>}
      </div>
      {channel?.topic && (
        <Text as="p" tone="muted" breakWords>
          {channel.topic}
        </Text>
      )}
      {channel && (
        <Text as="p" size="sm" tone="muted" breakWords>
          {channel.member_count} participants · {channel.members.map(nameOf).join(', ')}
        </Text>
      )}
    </div>
  )
}
