import { type ReactNode, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { splitLocalAgentMentions } from '#shared/local-agents/mentions.ts'
import type { LocalAgentRecord, LocalConversationRecord, NativeCodexHistory } from '#shared/local-agents/records.ts'
import { AgentAvatar, agentColour } from '#ui/base/avatars/agent-avatar.tsx'
import { pageBridge } from '#ui/base/common/page-bridge.ts'
import { useAction } from '#ui/base/common/use-action.ts'
import { useFileDropOverlay } from '#ui/conversation/composer/drop-overlay.tsx'
import type { MessageComposerHandle } from '#ui/conversation/composer/message-composer.tsx'
import { AgentTranscript } from '#ui/conversation/transcript/view/agent-transcript.tsx'
import { MessageStatus } from '#ui/conversation/transcript/view/message-layout.tsx'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import type { LocalAgentClient, LocalFileAccess } from '#ui/state/local-agents/client.ts'
import { localComposerFor } from '#ui/state/local-agents/composer-store.ts'
import { createLocalHistoryStore } from '#ui/state/local-agents/history-store.ts'
import { localRuntimeNames } from '#ui/state/local-agents/runtimes.ts'
import { assetsOf, createLocalTranscriptMap, noticeOf, userMessage } from '../transcript/map-transcript.ts'
import { isActiveTurn } from '../transcript/turn-rows.ts'
import { LocalAttachmentList } from './attachment-list.tsx'
import type { CodexModels } from './codex-model-switch.tsx'
import { createPictureLoaders } from './files.ts'
import { type ComposerView, LocalComposer } from './local-composer.tsx'

export interface LocalConversationProps {
  client: LocalAgentClient
  conversation: LocalConversationRecord
  agentName: string
  /** The one in the agent's settings, which only new conversations follow. */
  agentConnectionId?: string | undefined
  /** The other agents of this computer, which a message can go to. */
  peers: readonly LocalAgentRecord[]
  access?: LocalFileAccess
  /** What the runtime itself remembers of the conversation. */
  native?: NativeCodexHistory | null
  /** Reads what the runtime remembers from before a place. */
  onLoadNativeOlder?: (before: NonNullable<NativeCodexHistory['next']>) => Promise<void>
  /** Of the person's messages; that of the agent unless it is given. */
  colour?: string
  /** Lets the person change the model here. */
  codexModels?: CodexModels | undefined
  onOpenLink?: ((url: string) => void) | undefined
  onOpenView?: ((view: ComposerView) => void) | undefined
  /** Told whenever the agent begins or ends its work here. */
  onWorking: (isWorking: boolean) => void
  /** Makes the messages the panel of a tab. */
  panel?: { readonly id: string; readonly labelledBy: string } | undefined
}

const viewer = { id: 'local-viewer', name: 'You' }

/* The rows compare it, so it has to stay the same. */
function renderMessageNotice(message: PresentedMessage): ReactNode {
  const notice = noticeOf(message)
  return notice && <MessageStatus>{notice}</MessageStatus>
}

/** One conversation with an agent of this computer. Its host keys it by conversation. */
export function LocalConversation(props: LocalConversationProps) {
  const { client, conversation, agentName, peers, access = pageBridge, native = null, panel, onWorking } = props
  const composer = localComposerFor(client, conversation)
  const [history] = useState(() => createLocalHistoryStore(client, conversation.id))
  const [toTranscript] = useState(createLocalTranscriptMap)
  const { value, ready } = useSyncExternalStore(history.subscribe, history.getSnapshot)
  // What came to its inbox is addressed to the agent itself.
  const named = useMemo(
    () => [...peers, { id: conversation.agentId, name: agentName }],
    [peers, conversation, agentName],
  )
  const { inferenceConnectionId } = conversation.runtime
  const { agentConnectionId = inferenceConnectionId } = props
  const isOutdated = inferenceConnectionId !== undefined && agentConnectionId !== inferenceConnectionId
  const { messages: taken, rows } = useMemo(
    () => toTranscript(value, named, native, isOutdated),
    [toTranscript, value, named, native, isOutdated],
  )
  const sending = useSyncExternalStore(composer.subscribe, () => composer.getSnapshot().sending)
  const messages = useMemo(() => {
    if (!ready || !sending || rows.some(({ id }) => id === sending.id)) return taken
    // It will stand in the inbox of the other one.
    const isForAnother = splitLocalAgentMentions(sending.text).recipients.length > 0
    return isForAnother ? taken : [...taken, userMessage(sending, named)]
  }, [ready, sending, rows, taken, named])
  const [error, setError] = useState<string | null>(null)
  const [historyError, setHistoryError] = useState<string | null>(null)
  const older = useAction()
  const box = useRef<MessageComposerHandle>(null)
  const { onDragEnter, overlay } = useFileDropOverlay(box)

  useEffect(
    () =>
      history.connect(setHistoryError, (operations) => {
        // A message that was reported as lost has arrived after all.
        if (composer.reconcile(operations)) setError(null)
      }),
    [history, composer],
  )

  // The rows compare their avatar by it.
  const agent = useMemo(() => ({ id: conversation.agentId }), [conversation.agentId])
  const pictureOf = useMemo(() => createPictureLoaders(access), [access])
  const renderAttachments = useMemo(
    () => (message: PresentedMessage) => (
      <LocalAttachmentList files={assetsOf(message)} {...{ access, pictureOf }} onError={setError} />
    ),
    [access, pictureOf],
  )

  const { onLoadNativeOlder } = props
  const nativeNext = (onLoadNativeOlder && native?.next) ?? null
  const readOlder = () => Promise.all([history.readOlder(), nativeNext !== null && onLoadNativeOlder?.(nativeNext)])

  const isCodex = conversation.runtime.kind === 'codex'
  const active = rows.find(isActiveTurn)
  const hasTurn = active !== undefined
  useEffect(() => {
    onWorking(hasTurn)
    return () => onWorking(false)
  }, [onWorking, hasTurn])
  const isBusyElsewhere = !active && native?.active === true
  const isWorking = hasTurn || isBusyElsewhere
  const activity =
    active?.waitingFor === 'rate-limit'
      ? 'Inference is rate limited. Retrying…'
      : isBusyElsewhere
        ? 'Codex is working on another turn.'
        : null
  return (
    <div
      onDragEnter={isCodex && access.importLocalAgentFile ? onDragEnter : undefined}
      className="flex min-h-0 flex-1 flex-col"
    >
      <div
        {...(panel && { role: 'tabpanel', id: panel.id, 'aria-labelledby': panel.labelledBy })}
        // The tabs stand over its beginning.
        className={
          panel ? 'flex min-h-0 flex-1 flex-col pt-8 [@media(height<300px)]:pt-0' : 'flex min-h-0 flex-1 flex-col'
        }
      >
        <AgentTranscript
          label="Local conversation"
          messages={messages}
          active={isWorking}
          activity={activity}
          loading={!ready}
          hasOlderMessages={value.next !== null || nativeNext !== null}
          loadingOlder={older.pending}
          olderError={older.error}
          onLoadOlder={() => older.run(readOlder, 'Older messages could not be read.')}
          onOpenLink={props.onOpenLink}
          allowRemoteImages={false}
          inferRunningTools={false}
          deferOffscreenHistory
          viewer={viewer}
          speaker={localRuntimeNames[conversation.runtime.kind]}
          agent={isCodex ? null : { name: agentName, avatar: <AgentAvatar agent={agent} className="size-7" /> }}
          agentColour={props.colour ?? agentColour(agent)}
          workingAvatar={isCodex ? null : <AgentAvatar agent={agent} motion="working" className="size-7" />}
          renderAttachments={renderAttachments}
          renderMessageNotice={renderMessageNotice}
          noticeOf={noticeOf}
        />
      </div>
      <div className="mx-auto w-[min(100%-3rem,var(--container-talk))] shrink-0 pb-3">
        <LocalComposer
          {...{ client, conversation, composer, agentName, peers, access, pictureOf, box }}
          state={{
            isReady: ready,
            isBusy: isWorking,
            isUndecided: rows.some(({ status }) => status === 'unknown'),
          }}
          activeTurnId={active?.id}
          error={error ?? historyError}
          onError={setError}
          onSent={history.accept}
          onOpenView={props.onOpenView}
          codexModels={props.codexModels}
        />
      </div>
      {overlay}
    </div>
  )
}
