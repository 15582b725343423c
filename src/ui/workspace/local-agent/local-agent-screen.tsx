import { type ReactNode, useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { flushSync } from 'react-dom'
import type { LocalAgentRecord } from '#shared/local-agents/records.ts'
import { LocalConversation } from '#ui/agent/local/conversation/local-conversation.tsx'
import { LocalConversationCreateDialog } from '#ui/agent/local/new-conversation.tsx'
import { pollWhileVisible } from '#ui/base/common/poll-while-visible.ts'
import { isPageSeen } from '#ui/base/common/page-attention.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { EmptyState } from '#ui/base/kit/empty-state.tsx'
import { ErrorBoundary } from '#ui/base/kit/error-boundary.tsx'
import { focusComposer, writeInComposer } from '#ui/conversation/composer/composer-focus.ts'
import type { NewLocalConversation } from '#ui/state/local-agents/conversations-store.ts'
import { useShell } from '#ui/state/workspace-context.ts'
import { BesideActivity } from '../activity/conversation-activity.tsx'
import { useOpenPage } from '../browser/use-open-page.ts'
import { ConversationNotice } from '../chrome/conversation-notice.tsx'
import { conversationTabId } from '../chrome/conversation-tab-strip.tsx'
import { useSidePanel } from '../side-panel/side-panel-context.ts'
import { type LocalAgentsState, useLocalAgents } from './local-agents.ts'
import { LocalHeader, tabsOf } from './local-header.tsx'
import { openLocalAgent, openLocalAgentOf } from './open-agent.ts'

const refreshMs = 1_500
const panelId = 'local-conversation'

/** The selected agent of this computer, in place of the conversation with a hosted one. */
export function LocalAgentScreen() {
  const local = useLocalAgents()
  const agentId = useShell((snapshot) => snapshot.localAgentId)
  const agent = local?.agents.find(({ id }) => id === agentId)
  return local && agent ? <AgentScreen key={agent.id} local={local} agent={agent} /> : null
}

/** The list of conversations, kept up to date. */
function useOpenAgent({ store, newConversation }: LocalAgentsState, agentId: string) {
  const [open] = useState(() => openLocalAgentOf(store, agentId))
  const { conversations } = open
  useEffect(() => {
    openLocalAgent.set(open)
    const isHidden = () => conversations.getSnapshot().isRead && !isPageSeen()
    const end = pollWhileVisible(conversations.refresh, refreshMs, isHidden)
    return () => {
      end()
      openLocalAgent.set(null)
      newConversation.set(false)
    }
  }, [open, conversations, newConversation])
  return conversations
}

function AgentScreen({ local, agent }: { local: LocalAgentsState; agent: LocalAgentRecord }) {
  const { newConversation } = local
  const conversations = useOpenAgent(local, agent.id)
  const { list, selectedId, isRead, isCreating, error } = useSyncExternalStore(
    conversations.subscribe,
    conversations.getSnapshot,
  )
  const isAsking = useSyncExternalStore(newConversation.subscribe, newConversation.getSnapshot)
  const [isWorking, setIsWorking] = useState(false)
  const sidePanel = useSidePanel()
  const peers = useMemo(() => local.agents.filter(({ id }) => id !== agent.id), [local.agents, agent.id])
  const selected = list.find(({ id }) => id === selectedId)
  // Only OpenClaw knows how to use a page.
  const browsingThreadId = selected?.runtime.kind === 'openclaw' ? selected.id : null
  const openPage = useOpenPage(browsingThreadId)
  const tabs = tabsOf(list, agent.name)

  const showDialog = (isOpen: boolean) => {
    conversations.clearError()
    newConversation.set(isOpen)
  }
  async function create(input: NewLocalConversation) {
    if (!(await conversations.create(input))) return false
    // The dialog gives the focus back first.
    flushSync(() => newConversation.set(false))
    focusComposer(agent.id)
    return true
  }
  return (
    <section
      data-conversation
      data-agent={agent.id}
      data-local-agent-surface
      data-sensitive
      tabIndex={-1}
      aria-label={`Conversation with ${agent.name}`}
      onKeyDown={writeInComposer}
      className="relative isolate my-2 me-2 flex min-w-0 flex-1 flex-col overflow-hidden rounded-xl border border-sheet-edge bg-bg outline-none"
    >
      <LocalHeader
        {...{ agent, selected, tabs, panelId, isWorking, isCreating, browsingThreadId }}
        onSelect={(id) => id !== selectedId && void conversations.select(id)}
        onCreate={() => showDialog(true)}
      />
      {error && !isAsking && (
        <div className="pointer-events-none absolute inset-x-0 top-24 z-30 mx-auto w-[min(100%-3rem,var(--container-talk))]">
          <ConversationNotice message={error} onDismiss={conversations.clearError} />
        </div>
      )}
      <BesideActivity>
        <ErrorBoundary resetKey={selectedId}>
          {selected ? (
            <LocalConversation
              key={selected.id}
              client={local.store.client}
              conversation={selected}
              agentName={agent.name}
              agentConnectionId={agent.runtime.inferenceConnectionId}
              peers={peers}
              panel={tabs.length > 0 ? { id: panelId, labelledBy: conversationTabId(panelId, selected.id) } : undefined}
              onWorking={setIsWorking}
              onOpenLink={openPage}
              onOpenView={sidePanel.openView}
              codexModels={
                selected.runtime.kind === 'codex'
                  ? { client: local.store.client, onChoose: conversations.changeModel }
                  : undefined
              }
            />
          ) : (
            isRead && <NoConversation isCreating={isCreating} onCreate={() => showDialog(true)} />
          )}
        </ErrorBoundary>
      </BesideActivity>
      <LocalConversationCreateDialog
        open={isAsking}
        agent={agent}
        client={local.store.client}
        pending={isCreating}
        error={error}
        onClose={() => showDialog(false)}
        onCreate={(codex) => create(codex ? { codex } : {})}
      />
    </section>
  )
}

const NoConversation = ({ isCreating, onCreate }: { isCreating: boolean; onCreate: () => void }): ReactNode => (
  <EmptyState
    title="Start a conversation"
    actions={
      <Button variant="primary" busy={isCreating} onClick={onCreate}>
        Start conversation
      </Button>
    }
  />
)
