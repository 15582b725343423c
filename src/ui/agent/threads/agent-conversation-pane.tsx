import type { QueryClient } from '@tanstack/query-core'
import { useMemo, useSyncExternalStore } from 'react'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import { createSteadyView } from '#ui/conversation/transcript/model/steady-view.ts'
import { AgentTranscript, type AgentTranscriptProps } from '#ui/conversation/transcript/view/agent-transcript.tsx'
import { withFailedReply } from '#ui/state/controller/failed-reply.ts'
import type { ConversationClient } from '#ui/state/conversation/types.ts'
import { type ConversationSelection, createMessageImageFetchers } from './message-image-fetchers.ts'
import { createPullRequestLookup } from './pull-request-lookup.ts'

/** What the pane reads from the conversation itself. */
type OwnOptions =
  | 'messages'
  | 'live'
  | 'deviceActivities'
  | 'imageGenerations'
  | 'hasOlderMessages'
  | 'execution'
  | 'modelLabel'
  | 'deferOffscreenHistory'
  | 'fetchImage'
  | 'libraryImages'
  | 'pullRequests'

export interface AgentConversationPaneProps extends Omit<AgentTranscriptProps, OwnOptions> {
  api: ApiClient
  /** The workspace's, which is emptied when the person signs out. */
  queryClient: QueryClient
  selection: ConversationSelection
  conversation: ConversationClient
}

/** The live conversation with a hosted agent. Its host keys it by selection and viewer. */
export function AgentConversationPane({
  api,
  queryClient,
  selection: { organizationId, agentId, conversationId },
  conversation,
  ...options
}: AgentConversationPaneProps) {
  const readView = useMemo(() => createSteadyView(conversation.getSnapshot), [conversation])
  const view = useSyncExternalStore(conversation.subscribe, readView)
  const { run, model, thread, older_cursor } = view.conversation
  const messages = useMemo(() => withFailedReply(run, view.messages), [run, view.messages])
  const images = useMemo(
    () => createMessageImageFetchers(api, queryClient, { organizationId, agentId, conversationId }),
    [api, queryClient, organizationId, agentId, conversationId],
  )
  const pullRequests = useMemo(
    () => createPullRequestLookup(api, queryClient, { organizationId, agentId }),
    [api, queryClient, organizationId, agentId],
  )
  return (
    <AgentTranscript
      {...options}
      {...images}
      pullRequests={useSyncExternalStore(pullRequests.subscribe, pullRequests.getSnapshot)}
      messages={messages}
      live={conversation}
      deviceActivities={view.deviceActivities}
      imageGenerations={view.imageGenerations}
      hasOlderMessages={Boolean(older_cursor)}
      execution={thread?.execution}
      modelLabel={model?.label ?? model?.model}
      deferOffscreenHistory
    />
  )
}
