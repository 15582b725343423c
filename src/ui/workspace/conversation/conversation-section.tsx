import { type Ref, useRef, useState } from 'react'
import { conversationKey, mainConversation } from '#shared/keys.ts'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import { AgentAvatar } from '#ui/base/avatars/agent-avatar.tsx'
import { focusComposer, writeInComposer } from '#ui/conversation/composer/composer-focus.ts'
import { useFileDropOverlay } from '#ui/conversation/composer/drop-overlay.tsx'
import type { MessageComposerHandle } from '#ui/conversation/composer/message-composer.tsx'
import { IconButton } from '#ui/base/kit/button.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import { FallbackBoundary } from '#ui/base/kit/fallback-boundary.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { LoadingConversation } from '#ui/conversation/transcript/view/empty-conversation.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { HostedCodexThread, WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { BesideActivity, ConversationActivity } from '../activity/conversation-activity.tsx'
import { useFocusedSubagents } from '../activity/use-subagents.ts'
import { BrowserButton } from '../browser/browser-button.tsx'
import { ConversationHeader } from '../chrome/conversation-header.tsx'
import { ConversationStatusTitle } from '../chrome/conversation-status-title.tsx'
import { HeaderPillBar } from '../chrome/header-pill-bar.tsx'
import { MainConversationPill } from '../chrome/main-conversation-pill.tsx'
import { useSidePanel, useSidePanelView } from '../side-panel/side-panel-context.ts'
import { conversationContentOf, waitsForFirstStart } from '../centre-view.ts'
import { useHostedCodex } from '../hosted-codex/hosted-codex.ts'
import { useDebugMode } from '#ui/state/debug-mode.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { ComputerGettingReady } from './agent-starting.tsx'
import { ConversationComposerHost } from './composer-host.tsx'
import { ConversationNotices } from './conversation-notices.tsx'
import { NewThreadButton } from './new-thread-button.tsx'
import { OpenConversation } from './open-conversation.tsx'
import { showConversation } from './show-conversation.ts'
import { WorkspaceThreadHeader } from './thread-header.tsx'
import { useSelectedAgent } from './use-selected-agent.ts'

const HostedTabs = lateComponent(async () => (await import('../hosted-codex/hosted-codex-tabs.tsx')).HostedCodexTabs)
const HostedPane = lateComponent(async () => (await import('../hosted-codex/hosted-codex-pane.tsx')).HostedCodexPane)
const NoAgent = lateComponent(async () => (await import('./no-agent.tsx')).NoAgent)

const Threads = lateComponent(async () => (await import('../activity/conversation-threads.tsx')).ConversationThreads)

/** The conversation with the selected agent, or what stands in its place. */
export function ConversationSection() {
  const agent = useSelectedAgent()
  const conversationId = useShell((snapshot) => snapshot.conversationId)
  const shown = conversationKey(agent?.id ?? '', conversationId)
  const composer = useRef<MessageComposerHandle>(null)
  const [callTrigger, setCallTrigger] = useState<HTMLElement | null>(null)
  const isCallInHeader = useShell(callsFromHeader)
  const { onDragEnter, overlay } = useFileDropOverlay(composer)
  const codex = useHostedCodex(agent?.id)
  const thread = useShell((snapshot) => snapshot.hostedCodex?.thread ?? null)
  const [relaySlot, setRelaySlot] = useState<HTMLElement | null>(null)
  useFocusedSubagents()
  return (
    <section
      data-conversation
      data-agent={agent?.id}
      data-tabs={(codex && codex.threads.length > 0) || undefined}
      tabIndex={-1}
      aria-label={agent ? `Conversation with ${agent.name}` : 'Agent workspace'}
      onDragEnter={thread ? undefined : onDragEnter}
      onKeyDown={writeInComposer}
      className="relative isolate my-2 me-2 flex min-w-0 flex-1 flex-col overflow-hidden rounded-xl border border-sheet-edge bg-bg outline-none"
    >
      <Header callTrigger={isCallInHeader ? setCallTrigger : null} thread={thread} relaySlot={setRelaySlot} />
      <BesideActivity>
        {agent && codex && thread ? (
          <ErrorBoundary resetKey={thread.id}>
            <HostedPane fallback={null} {...{ agent, codex, thread, relaySlot }} />
          </ErrorBoundary>
        ) : (
          <>
            <ConversationNotices />
            <ErrorBoundary resetKey={shown}>
              <Content />
            </ErrorBoundary>
            <ErrorBoundary className="grow-0" resetKey={shown}>
              <ConversationComposerHost ref={composer} callTrigger={isCallInHeader ? callTrigger : undefined} />
            </ErrorBoundary>
          </>
        )}
      </BesideActivity>
      {overlay}
    </section>
  )
}

const threadTitleOf = ({ conversation }: WorkspaceSnapshot): string | null =>
  conversation?.conversation.thread?.title ?? null

const callsFromHeader = ({ me }: WorkspaceSnapshot) => me?.enabled_features?.includes('orlet_call_header_ui') ?? false

interface HeaderProps {
  callTrigger: Ref<HTMLElement>
  /** The conversation with Codex that is shown. */
  thread: HostedCodexThread | null
  relaySlot: Ref<HTMLElement>
}

function Header({ callTrigger, thread, relaySlot }: HeaderProps) {
  const { workspace } = useWorkspace()
  const agent = useSelectedAgent()
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const conversationId = useShell((snapshot) => snapshot.conversationId)
  // An agent that starts for the first time has never been connected.
  const connection = useShell((snapshot) =>
    snapshot.starting || waitsForFirstStart(snapshot) ? null : (snapshot.conversation?.connection ?? null),
  )
  const hasConversation = useShell(({ conversation }) => conversation !== null)
  const data = useShell((snapshot) => snapshot.data)
  const threadTitle = useShell(threadTitleOf)
  const isStale = useShell((snapshot) => snapshot.stale)
  const isLoading = useShell((snapshot) => snapshot.loadingOlder || conversationContentOf(snapshot) === 'opening')
  const sidePanel = useSidePanel()
  const panelView = useSidePanelView()
  const debugMode = useDebugMode()
  const codex = useHostedCodex(agent?.id)
  if (!agent || organizationId === null) return <ConversationHeader name="Your Orlets" title={null} />

  const isThread = conversationId !== mainConversation
  const openAgent = () => {
    workspace.showHostedCodex(agent.id, null)
    focusComposer(agent.id)
  }
  return (
    <ConversationHeader
      name={agent.name}
      back={
        isThread &&
        !thread && (
          <WorkspaceThreadHeader
            key={JSON.stringify([organizationId, agent.id, conversationId])}
            organizationId={organizationId}
            agentId={agent.id}
          />
        )
      }
      title={
        <HeaderPillBar>
          <MainConversationPill
            name={agent.name}
            onOpenMain={thread ? openAgent : isThread ? () => showConversation(workspace, agent.id) : undefined}
            sidePanel={
              panelView && { isOpen: panelView.open, toggle: panelView.open ? sidePanel.close : () => sidePanel.open() }
            }
          >
            <AgentAvatar agent={agent} className="size-5" />
            <ConversationStatusTitle name={agent.name} loading={isLoading} connection={connection} stale={isStale} />
          </MainConversationPill>
          {data && hasConversation && (
            <FallbackBoundary subject={agent} fallback={null}>
              <Threads fallback={null} agentId={agent.id} {...{ data, conversationId }} />
            </FallbackBoundary>
          )}
          {isThread && threadTitle && (
            <Text truncate tone="muted" title={threadTitle} className="ms-1 hidden max-w-60 @min-[30rem]/header:block">
              {threadTitle}
            </Text>
          )}
        </HeaderPillBar>
      }
      tabs={
        codex &&
        (thread || codex.threads.length > 0) && (
          <BesideActivity>
            <HostedTabs fallback={null} orletId={agent.id} threads={codex.threads} selected={thread} end={relaySlot} />
          </BesideActivity>
        )
      }
      actions={
        <>
          {connection !== null && (
            <NewThreadButton key={conversationKey(agent.id, conversationId)} agentId={agent.id} />
          )}
          {!thread && callTrigger && <span ref={callTrigger} className="contents" />}
          {!thread && debugMode && (
            <IconButton
              icon={iconRegistry.Bug}
              label="Debug details"
              size="compact"
              pressed={debugMode.isOn}
              onClick={debugMode.toggle}
            />
          )}
          {/* Beside an agent that starts for the first time stands nothing yet. */}
          {panelView && !thread && <BrowserButton />}
          {data && hasConversation && !thread && (
            <FallbackBoundary subject={agent} fallback={null}>
              <ConversationActivity
                key={JSON.stringify([agent.id, conversationId])}
                {...{ data, organizationId, agent, conversationId }}
              />
            </FallbackBoundary>
          )}
        </>
      }
    />
  )
}

function Content() {
  const content = useShell(conversationContentOf)
  const agent = useSelectedAgent()
  const [last, setLast] = useState(agent)
  if (agent && agent !== last) setLast(agent)
  switch (content) {
    case 'starting':
      return agent && <ComputerGettingReady agent={agent} />
    case 'conversation':
      return <OpenConversation />
    case 'opening':
      return (
        <div className="mx-auto flex min-h-0 w-[min(100%-3rem,var(--container-talk))] flex-1 flex-col pb-3">
          <div className="flex min-h-0 flex-1 flex-col justify-end overflow-hidden pb-24">
            <LoadingConversation />
          </div>
          {/* The place of the composer, which comes with the conversation. */}
          <div className="h-18.5 shrink-0 rounded-xl border border-line bg-composer shadow-composer" />
        </div>
      )
    case 'loading':
      // A quick start shows nothing of it.
      return (
        <EmptyState
          role="status"
          size="lg"
          title="Loading Orlets…"
          className="transition-opacity delay-300 duration-move starting:opacity-0"
        />
      )
    default:
      // Its notice says what is wrong.
      if (agent)
        return <EmptyState size="lg" media={<AgentAvatar agent={agent} className="size-14" />} title={agent.name} />
      return <NoAgent fallback={null} isFirst={content === 'first-agent'} last={last} />
  }
}
