import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { isBlank } from '#shared/checks.ts'
import { errorText } from '#shared/api-error.ts'
import { HarnessIcon } from '#ui/agent/models/harness-icon.tsx'
import { PanelBackHeader } from '#ui/base/common/back-header.tsx'
import { codingToolName } from '#ui/base/common/coding-tools.ts'
import { Badge } from '#ui/base/kit/badge.tsx'
import { Button, IconButton } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { LogOut, PencilLine, RefreshCw, Square } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import { Textarea } from '#ui/base/kit/textarea.tsx'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { RelayOwner } from '#ui/state/api/clients/relay.ts'
import type { LocalThread } from '#ui/state/api/clients/threads.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { RelayManagementPanel } from '../commands/management-panel.tsx'
import { IncomingMessagesSheet } from '../incoming-messages/incoming-messages-sheet.tsx'
import { lastingStorage } from '../lasting-storage.ts'
import { createLocalThreadController, type LocalThreadController } from './controller.ts'
import { LocalTranscript } from './local-transcript.tsx'
import { OperationReceiptCard } from './operation-receipt-card.tsx'
import { canDismissReceipt, isUnresolved } from './requests.ts'
import { createSavedReleaseStore } from './saved-release.ts'
import { TaskResults } from './task-results.tsx'
import { RenameDialog, RequestDialog } from './thread-dialogs.tsx'

/** What is known of a thread before it opens. */
export type LocalThreadRow = Pick<LocalThread, 'id' | 'title' | 'provider' | 'device_name'>

export interface LocalThreadViewProps {
  data: WorkspaceCache
  organizationId: string
  agentId: string
  viewerId: string
  /** The row that was opened. */
  thread: LocalThreadRow
  /** Where the way back leads. */
  cameFrom?: string
  onBack: () => void
  onOpenLink: (url: string) => void
}

/** A thread of a coding agent on a person's computer. Its host keys it by thread. */
export function LocalThreadView({ data, organizationId, agentId, viewerId, thread, ...props }: LocalThreadViewProps) {
  const { api } = useWorkspace()
  const client = useMemo(
    () => api.localThread({ organizationId, agentId, threadId: thread.id }),
    [api, organizationId, agentId, thread.id],
  )
  const [controller, setController] = useState<LocalThreadController | null>(null)
  const [error, setError] = useState<string | null>(null)
  useEffect(() => {
    let isCurrent = true
    // A request of an earlier time must be known before another one is sent.
    data.readDrafts().then(
      () => {
        if (!isCurrent) return
        const owner = JSON.stringify([viewerId, organizationId, agentId, thread.id])
        const releases = createSavedReleaseStore(lastingStorage(data), owner)
        setController(createLocalThreadController(client, data.localThreadDraft(agentId, thread.id), releases))
      },
      (failure: unknown) => isCurrent && setError(errorText(failure, 'The thread could not be opened.')),
    )
    return () => {
      isCurrent = false
    }
  }, [client, data, viewerId, organizationId, agentId, thread.id])

  if (controller)
    return (
      <OpenLocalThread
        controller={controller}
        client={client}
        row={thread}
        owner={{ organizationId, agentId, requesterId: viewerId }}
        {...props}
      />
    )
  return (
    <section aria-label={thread.title} className="flex min-h-0 flex-1 flex-col">
      <Head thread={thread} title={thread.title} cameFrom={props.cameFrom} onBack={props.onBack} />
      {error === null ? <Opening /> : <Callout tone="danger" description={error} className="m-3 w-auto" />}
    </section>
  )
}

const Opening = () => (
  <Text as="p" role="status" size="sm" tone="muted" className="px-4 py-3">
    Opening local thread…
  </Text>
)

interface HeadProps {
  thread: Pick<LocalThread, 'provider' | 'device_name'>
  title: string
  cameFrom?: string | undefined
  isLoading?: boolean
  onRefresh?: () => void
  onBack: () => void
}

const Head = ({ thread, title, cameFrom = 'threads', isLoading = true, onRefresh, onBack }: HeadProps) => (
  <div className="flex shrink-0 items-center gap-2 px-3 pt-1 pb-2">
    <div className="min-w-0 flex-1">
      <PanelBackHeader label={cameFrom} title={title} detail={thread.device_name} autoFocus onBack={onBack} />
    </div>
    <HarnessIcon provider={thread.provider} />
    <IconButton icon={RefreshCw} label="Refresh local thread" size="compact" disabled={isLoading} onClick={onRefresh} />
  </div>
)

const longestText = 131_072

interface OpenLocalThreadProps extends Pick<LocalThreadViewProps, 'cameFrom' | 'onBack' | 'onOpenLink'> {
  controller: LocalThreadController
  client: ReturnType<ApiClient['localThread']>
  row: LocalThreadRow
  owner: RelayOwner
}

function OpenLocalThread({ controller, client, row, owner, cameFrom, onBack, onOpenLink }: OpenLocalThreadProps) {
  const { api } = useWorkspace()
  const state = useSyncExternalStore(controller.subscribe, controller.getSnapshot)
  const { draft, error: draftError } = useSyncExternalStore(controller.draft.subscribe, controller.draft.getSnapshot)
  const { thread, history, isLoading, isReadingOlder } = state
  const shown = thread ?? row
  const participant = thread?.relay_participant
  const title = history?.thread.name ?? row.title
  const program = codingToolName(shown.provider) ?? 'Codex'
  const isOpen = isUnresolved(draft, state)
  const isLocked = draft.busy || isOpen || draftError !== null
  const canSend = !isLocked && thread?.can_send === true
  const isRunning = history?.active_turn != null
  // It stays through a read that failed: somebody may be writing the new name.
  const [canRename, setCanRename] = useState(false)
  if (history && canRename !== Boolean(history.thread.can_rename)) setCanRename(!canRename)
  const log = useRef<HTMLDivElement>(null)
  const problem = draftError ?? state.error ?? state.releaseError
  const send = () => {
    if (!canSend || isBlank(draft.text)) return
    void controller.write('turns.start', { text: draft.text })
    log.current?.scrollTo({ top: log.current.scrollHeight })
  }

  return (
    <section
      aria-label={title}
      className="flex min-h-0 flex-1 flex-col"
      onKeyDown={(event) => {
        // A dialog closes by itself.
        const isInside = event.currentTarget.contains(event.target as Element)
        if (event.key !== 'Escape' || event.defaultPrevented || !isInside) return
        event.preventDefault()
        event.stopPropagation()
        onBack()
      }}
    >
      <Head
        thread={shown}
        title={title}
        cameFrom={cameFrom}
        isLoading={isLoading}
        onRefresh={controller.refresh}
        onBack={onBack}
      />
      {thread && (
        <div className="flex shrink-0 flex-wrap items-center gap-1 border-b border-line-faint px-4 pb-2">
          {isRunning && <Badge tone="info">Running</Badge>}
          {thread.can_send && thread.relay_disconnected_at === null && (
            <IncomingMessagesSheet api={client} provider={shown.provider} deviceName={shown.device_name} />
          )}
          {thread.task_configured && <TaskResults api={client} />}
          <div className="ms-auto flex items-center gap-1">
            {canRename && (
              <RenameDialog
                name={title}
                program={program}
                error={draft.intent?.action === 'threads.rename' ? draft.error : null}
                disabled={!canSend}
                onRename={(name) => controller.write('threads.rename', { name })}
                onCheck={controller.check}
                trigger={<IconButton icon={PencilLine} label="Rename thread" size="compact" disabled={!canSend} />}
              />
            )}
            <RequestDialog
              title="Release this thread?"
              description={`${
                shown.provider === 'claude'
                  ? 'Close the idle Claude process to continue this thread in Claude Code.'
                  : 'Detach this control connection to continue the idle thread in Codex.'
              } Incoming Relay messages can reopen it.`}
              error={draft.intent?.action === 'threads.release' ? draft.error : null}
              disabled={!canSend}
              confirm={{ variant: 'primary', label: 'Release thread', pendingLabel: 'Releasing…' }}
              onConfirm={() => controller.write('threads.release')}
              trigger={
                <IconButton
                  icon={LogOut}
                  label="Release thread"
                  size="compact"
                  disabled={!canSend || isLoading || !history || isRunning}
                />
              }
            />
            {thread.can_end && (
              <RequestDialog
                title={`End ${program} session?`}
                description="Stops this agent-owned session and removes its Relay participant, webhooks, and subscriptions. The native thread history is kept."
                error={draft.intent?.action === 'threads.end' ? draft.error : null}
                disabled={isLocked}
                confirm={{ variant: 'danger', label: 'End session', pendingLabel: 'Ending…' }}
                onConfirm={() => controller.write('threads.end')}
                trigger={
                  <Button variant="danger" size="compact" disabled={isLocked}>
                    End session
                  </Button>
                }
              />
            )}
          </div>
        </div>
      )}
      {participant && (
        <div className="flex shrink-0 flex-wrap items-center gap-2 border-b border-line-faint px-4 py-1.5">
          <Text size="sm" tone="muted" truncate className="min-w-0 flex-1">
            Participant name {participant.name}
          </Text>
          <div className="empty:hidden has-[form,section,[role=alert]]:basis-full">
            <RelayManagementPanel
              key={participant.source_operation_id}
              owner={{ ...owner, scope: participant.scope_key }}
              operations={api.relay.message(owner)}
              actions={participant.management_actions}
              observation={participant.observation_action}
              place={['native', participant.source_operation_id]}
              onDone={controller.refresh}
            />
          </div>
        </div>
      )}
      {problem !== null && <Callout tone="danger" description={problem} className="mx-3 my-2 w-auto shrink-0" />}
      {thread ? (
        <LocalTranscript
          log={log}
          history={history}
          program={program}
          isBusy={isLoading || isReadingOlder}
          isLoading={isLoading}
          onReadOlder={controller.readOlder}
          onOpenLink={onOpenLink}
        />
      ) : (
        isLoading && <Opening />
      )}
      {/* A request of an earlier time is checked as soon as the thread is there. */}
      {(thread || !isLoading) && (
        <OperationReceiptCard
          receipt={draft.receipt}
          error={draft.error}
          busy={draft.busy}
          unresolved={isOpen}
          canDismiss={canDismissReceipt(draft, state)}
          onCheck={() => void controller.check()}
          onDismiss={controller.dismiss}
        />
      )}
      {thread && (
        <div className="mx-3 mb-3 shrink-0 rounded-xl border border-line bg-composer shadow-composer">
          <Textarea
            variant="bare"
            minRows={1}
            maxRows={10}
            maxLength={longestText}
            aria-label={`Message ${program}`}
            placeholder={`Message ${program} on this computer…`}
            // Disabled, it would lose the focus with every message.
            disabled={!canSend && !draft.busy}
            readOnly={draft.busy}
            value={draft.text}
            onValueChange={controller.updateText}
            onKeyDown={(event) => {
              if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
              event.preventDefault()
              if (!event.repeat) send()
            }}
            className="px-3.5 pt-3"
          />
          <div className="flex items-center justify-between px-2 pb-2">
            {isRunning ? (
              <Button
                variant="secondary"
                size="compact"
                icon={Square}
                disabled={isLocked || !thread.can_interrupt}
                onClick={() => void controller.write('turns.interrupt', { turn_id: history.active_turn })}
              >
                Stop turn
              </Button>
            ) : (
              <span />
            )}
            <Button
              variant="primary"
              size="compact"
              disabled={!canSend || isBlank(draft.text)}
              focusableWhenDisabled
              onClick={send}
            >
              {draft.busy ? 'Sending…' : 'Send'}
            </Button>
          </div>
        </div>
      )}
    </section>
  )
}
