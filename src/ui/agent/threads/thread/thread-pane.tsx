import { useCallback, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { AgentAvatar, agentColour } from '#ui/base/avatars/agent-avatar.tsx'
import { DotGridSpinner } from '#ui/base/common/dot-grid-spinner.tsx'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { IconButton } from '#ui/base/kit/button.tsx'
import { Paperclip } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { useFileDropOverlay } from '#ui/conversation/composer/drop-overlay.tsx'
import { MessageComposer, type MessageComposerHandle } from '#ui/conversation/composer/message-composer.tsx'
import { waitForLastMessage } from '#ui/conversation/composer/send-rules.ts'
import { createAttachmentUploader } from '#ui/conversation/composer/uploads/attachment-uploader.ts'
import type { OpenThread } from '#ui/conversation/markdown/link-clicks.ts'
import { LoadingConversation } from '#ui/conversation/transcript/view/empty-conversation.tsx'
import type { AgentSummary } from '#ui/state/api/records.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useRow } from '#ui/state/cache/use-collection.ts'
import type { ConversationClient, ThreadExecution } from '#ui/state/conversation/types.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { AgentConversationPane } from '../agent-conversation-pane.tsx'
import { ExecutionChip } from './execution-chip.tsx'
import { createThreadSession, type ThreadSession, type ThreadSessionState } from './thread-session.ts'

export interface AgentThreadPaneProps {
  data: WorkspaceCache
  organizationId: string
  agent: AgentSummary
  viewerId: string
  threadId: string
  execution: ThreadExecution | null | undefined
  onOpenLink: (url: string) => void
  onOpenThread: OpenThread
}

/** A thread that is read and answered beside the main conversation. Its host keys it by thread. */
export function AgentThreadPane({ data, organizationId, agent, viewerId, threadId, ...props }: AgentThreadPaneProps) {
  const { api } = useWorkspace()
  const [session] = useState(() =>
    createThreadSession({ api, bridge: pageBridge, data, organizationId, agentId: agent.id, threadId, viewerId }),
  )
  const state = useSyncExternalStore(session.subscribe, session.getSnapshot)
  const composer = useRef<MessageComposerHandle>(null)
  const writeMessage = useCallback(() => composer.current?.focusTarget()?.focus(), [])
  const { onDragEnter, overlay } = useFileDropOverlay(composer)
  const upload = useMemo(
    () => createAttachmentUploader(api.conversations, { organizationId, agentId: agent.id, requesterUserId: viewerId }),
    [api, organizationId, agent.id, viewerId],
  )
  const { client, held, isSending, error } = state
  return (
    <div onDragEnter={onDragEnter} className="relative flex min-h-0 flex-1 flex-col">
      {error !== null && (
        <Text
          as="p"
          role={state.isRetrying ? 'status' : 'alert'}
          tone={state.isRetrying ? 'muted' : 'danger'}
          breakWords
          className="flex items-center gap-2 px-4 py-2 text-ui-compact"
        >
          {state.isRetrying && <DotGridSpinner />}
          {error}
        </Text>
      )}
      {client ? (
        <>
          <Transcript
            {...{ session, state, client, data, organizationId, agent, viewerId, threadId }}
            onOpenLink={props.onOpenLink}
            onOpenThread={props.onOpenThread}
            onWriteMessage={writeMessage}
          />
          <div className="shrink-0 px-3 pb-3">
            <ThreadComposer client={client}>
              {(canSend) => (
                <MessageComposer
                  ref={composer}
                  agentName={agent.name}
                  // The main conversation's message box may stand beside it.
                  inputLabel={`Message ${agent.name} in this thread`}
                  draft={
                    held && !isSending
                      ? { text: held.composerText ?? held.text, attachments: held.attachments, operation: held }
                      : { text: state.text, attachments: state.attachments }
                  }
                  disabled={!canSend}
                  actionDisabled={isSending ? waitForLastMessage : !canSend}
                  upload={upload}
                  renderControls={(chooseFiles, locked) => (
                    <>
                      <IconButton
                        icon={Paperclip}
                        label="Add files"
                        size="compact"
                        disabled={locked}
                        onClick={chooseFiles}
                      />
                      <ExecutionChip execution={props.execution} />
                    </>
                  )}
                  onChange={session.write}
                  onSubmit={session.send}
                />
              )}
            </ThreadComposer>
          </div>
        </>
      ) : (
        error === null && (
          <div className="flex min-h-0 flex-1 flex-col justify-end overflow-hidden px-3 pb-24">
            <LoadingConversation />
          </div>
        )
      )}
      {overlay}
    </div>
  )
}

/** Follows only what decides whether the person may write. */
function ThreadComposer({
  client,
  children,
}: {
  client: ConversationClient
  children: (canSend: boolean) => React.ReactNode
}) {
  return children(useSyncExternalStore(client.subscribeCheckpoints, () => client.getControlSnapshot().canSend))
}

interface TranscriptProps extends Omit<AgentThreadPaneProps, 'execution'> {
  session: ThreadSession
  state: ThreadSessionState
  client: ConversationClient
  onWriteMessage: () => void
}

function Transcript({
  session,
  state,
  client,
  data,
  organizationId,
  agent,
  viewerId,
  threadId,
  onOpenLink,
  onOpenThread,
  onWriteMessage,
}: TranscriptProps) {
  const { api } = useWorkspace()
  const me = useRow(data.accounts, 'me')?.value
  const { active, connection, reasoning, conversation } = useSyncExternalStore(
    client.subscribeCheckpoints,
    client.getControlSnapshot,
  )
  return (
    <AgentConversationPane
      key={conversation.requester_membership_id ?? ''}
      api={api}
      data={data}
      selection={{ organizationId, agentId: agent.id, conversationId: threadId }}
      viewerId={viewerId}
      viewer={{ id: viewerId, name: me?.name || viewerId, avatar_url: me?.picture_url ?? null }}
      conversation={client}
      agent={{ name: agent.name, avatar: <AgentAvatar agent={agent} className="size-7" /> }}
      agentColour={agentColour(agent)}
      compact
      loading={connection === 'updating'}
      reconnecting={connection !== 'connected'}
      active={active}
      activity={reasoning}
      workingAvatar={<AgentAvatar agent={agent} motion={reasoning ? 'thinking' : 'working'} className="size-7" />}
      loadingOlder={state.isLoadingOlder}
      olderError={state.olderError}
      onLoadOlder={session.loadOlder}
      onOpenLink={onOpenLink}
      onOpenThread={onOpenThread}
      onWriteMessage={onWriteMessage}
      fetchSourcePreview={api.conversations.preview}
    />
  )
}
