import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { createSteadyView } from '#ui/conversation/transcript/model/steady-view.ts'
import { AgentTranscript, type AgentTranscriptProps } from '#ui/conversation/transcript/view/agent-transcript.tsx'
import { integrationLogoUrl } from '#ui/conversation/integrations/logo-url.ts'
import { withFailedReply } from '#ui/state/controller/failed-reply.ts'
import type { ConversationClient } from '#ui/state/conversation/types.ts'
import { useDebugLines } from './debug/use-debug-lines.ts'
import { useUiActions } from './guided-cursor/use-ui-actions.ts'
import { useConversationRequests, useSharedOffers } from './use-requests.tsx'
import { useWorkflowViews } from '../workflows/conversation-views.tsx'
import { type ConversationSelection, createMessageImageFetchers } from './message-image-fetchers.ts'
import { createPullRequestLookup } from './pull-request-lookup.ts'

const RequestSeeker = lateComponent(async () => (await import('./request-seeker.tsx')).RequestSeeker, {
  isRare: true,
  isOptional: true,
})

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
  | 'renderRequest'
  | 'sought'
  | 'appLogoSource'
  | 'offers'
  | 'renderWorkflowRun'
  | 'renderWorkflowProposal'
  | 'waiting'

export interface AgentConversationPaneProps extends Omit<AgentTranscriptProps, OwnOptions> {
  api: ApiClient
  data: WorkspaceCache
  selection: ConversationSelection
  /** Who reads and answers. */
  viewerId: string
  conversation: ConversationClient
  /** Takes the person to the composer. */
  onWriteMessage?: (() => void) | undefined
  /** The person came for what the agent asks. */
  seeksRequest?: boolean
}

/** The live conversation with a hosted agent. Its host keys it by selection and viewer. */
export function AgentConversationPane({
  api,
  data,
  selection: { organizationId, agentId, conversationId },
  viewerId,
  conversation,
  onWriteMessage,
  seeksRequest = false,
  ...options
}: AgentConversationPaneProps) {
  const { queryClient } = data
  const readView = useMemo(() => createSteadyView(conversation.getSnapshot), [conversation])
  const view = useSyncExternalStore(conversation.subscribe, readView)
  const { run, model, thread, older_cursor, pending_question, waiting_runs } = view.conversation
  const ownMessages = useMemo(() => withFailedReply(run, view.messages), [run, view.messages])
  const messages = useDebugLines(ownMessages, api, { organizationId, agentId, conversationId })
  const images = useMemo(
    () => createMessageImageFetchers(api, queryClient, { organizationId, agentId, conversationId }),
    [api, queryClient, organizationId, agentId, conversationId],
  )
  const pullRequests = useMemo(
    () => createPullRequestLookup(api, queryClient, { organizationId, agentId }),
    [api, queryClient, organizationId, agentId],
  )
  // The agent may have opened one in its run, and the person merged one elsewhere.
  useEffect(() => {
    pullRequests.refresh()
    addEventListener('focus', pullRequests.refresh)
    return () => removeEventListener('focus', pullRequests.refresh)
  }, [pullRequests, options.active])
  const membershipId = view.conversation.requester_membership_id ?? null
  const requests = useConversationRequests(api, data, conversation, {
    organizationId,
    agentId,
    conversationId,
    viewerId,
    membershipId,
    writeMessage: onWriteMessage,
  })
  // These wait at the end, where the conversation opens.
  const isSeeking = seeksRequest && !pending_question && !waiting_runs?.length
  const [sought] = useState(() => createSnapshotStore<string | null>(null))
  useUiActions(conversation, options.agent?.name ?? 'Agent')
  const offers = useSharedOffers(requests, messages, {
    onOpenLink: options.onOpenLink,
    libraryImages: images.libraryImages,
  })
  const workflows = useWorkflowViews({
    api: api.conversations,
    ...{ organizationId, agentId, conversationId, conversation },
    record: view.conversation,
    agentName: options.agent?.name ?? 'Orlet',
    signIn: queryClient,
    onOpenThread: options.onOpenThread,
    onOpenLink: options.onOpenLink,
  })
  return (
    <AgentTranscript
      {...options}
      {...images}
      {...workflows}
      pullRequests={useSyncExternalStore(pullRequests.subscribe, pullRequests.getSnapshot)}
      renderRequest={requests.render}
      sought={sought}
      appLogoSource={integrationLogoUrl}
      offers={offers.cards}
      notice={
        <>
          {offers.hasFailed && (
            <p role="status" className="ps-10 pt-3 text-ui-sm text-fg-muted">
              Shared skills could not be refreshed. Retrying automatically.
            </p>
          )}
          {requests.hasFailed && (
            <Callout role="alert" tone="warning">
              Saved confirmation decisions could not be restored. Reload when local storage is available.
            </Callout>
          )}
          {isSeeking && requests.store && (
            <RequestSeeker
              fallback={null}
              store={requests.store}
              {...{ conversation, sought, onSought: options.onSought, onLoadOlder: options.onLoadOlder }}
            />
          )}
          {options.notice}
        </>
      }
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
