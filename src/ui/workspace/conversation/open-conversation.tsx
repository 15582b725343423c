import { useCallback } from 'react'
import { AgentAvatar, agentColour } from '#ui/base/avatars/agent-avatar.tsx'
import { AgentConversationPane } from '#ui/agent/threads/agent-conversation-pane.tsx'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { focusNow } from '#ui/base/common/focus-when-ready.ts'
import { useOpenLink } from '../browser/document-links.ts'
import { useShowConversation } from './use-show-conversation.ts'
import { useSelectedAgent } from './use-selected-agent.ts'

/** The transcript of the open conversation. It follows the conversation's client by itself. */
export function OpenConversation() {
  const { workspace, api } = useWorkspace()
  const agent = useSelectedAgent()
  const client = useShell(() => workspace.conversationClient())
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const conversationId = useShell((snapshot) => snapshot.conversationId)
  const data = useShell((snapshot) => snapshot.data)
  const me = useShell((snapshot) => snapshot.me)
  const viewerId = useShell(({ session }) => (session.state === 'signed_in' ? session.userId : null))
  const connection = useShell(({ conversation }) => conversation?.connection)
  const isActive = useShell(({ conversation }) => conversation?.active ?? false)
  const activity = useShell(({ conversation }) => conversation?.reasoning ?? null)
  const isLoadingOlder = useShell((snapshot) => snapshot.loadingOlder)
  const olderError = useShell((snapshot) => snapshot.olderError)
  const seeksRequest = useShell((snapshot) => snapshot.seeksRequest)
  const openLink = useOpenLink()
  const showConversation = useShowConversation()
  const openThread = useCallback(
    (agentId: string, threadId: string) => showConversation(agentId, threadId),
    [showConversation],
  )
  const endSeek = useCallback(
    (place?: HTMLElement) => {
      workspace.endRequestSearch()
      if (place) focusNow(place)
    },
    [workspace],
  )
  if (!agent || !client || !data || organizationId === null || viewerId === null) return null

  return (
    <AgentConversationPane
      key={JSON.stringify([agent.id, conversationId, viewerId])}
      api={api}
      data={data}
      selection={{ organizationId, agentId: agent.id, conversationId }}
      viewerId={viewerId}
      viewer={{ id: viewerId, name: me?.name ?? '', avatar_url: me?.picture_url ?? null }}
      conversation={client}
      agent={{ name: agent.name, avatar: <AgentAvatar agent={agent} className="size-7" /> }}
      agentColour={agentColour(agent)}
      // An agent that is being updated cannot show what it has said before.
      loading={connection === 'updating'}
      reconnecting={connection !== 'connected'}
      active={isActive}
      activity={activity}
      workingAvatar={<AgentAvatar agent={agent} motion={activity ? 'thinking' : 'working'} className="size-7" />}
      loadingOlder={isLoadingOlder}
      olderError={olderError}
      onLoadOlder={workspace.loadOlder}
      onOpenLink={openLink}
      onOpenThread={openThread}
      onWriteMessage={focusComposer}
      seeksRequest={seeksRequest}
      onSought={endSeek}
      fetchSourcePreview={api.conversations.preview}
    />
  )
}
