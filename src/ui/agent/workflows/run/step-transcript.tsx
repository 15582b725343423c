import { useEffect, useMemo, useSyncExternalStore } from 'react'
import { errorText } from '#shared/api-error.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { Callout } from '#ui/base/kit/callout.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import { renderPastRequest } from '#ui/conversation/requests/request-slot.tsx'
import { AgentTranscript } from '#ui/conversation/transcript/view/agent-transcript.tsx'
import { createHistoryWindows, type HistoryWindows } from '#ui/state/conversation/history-windows.ts'
import type { PresentedMessage } from '#ui/state/conversation/types.ts'
import type { WorkflowAccess } from './run-store.ts'

export interface StepConversationProps {
  access: WorkflowAccess
  conversationId: string
}

interface PastConversation {
  readonly messages: readonly PresentedMessage[] | null
  readonly cursor: string | null
  readonly isLoading: boolean
  readonly error: string | null
  readonly isLoadingOlder: boolean
  readonly olderError: string | null
}

const unread: PastConversation = {
  messages: null,
  cursor: null,
  isLoading: false,
  error: null,
  isLoadingOlder: false,
  olderError: null,
}

/** Reads a conversation that goes on no longer, from its end. */
function createPastConversation({ api, call }: WorkflowAccess, conversationId: string) {
  const store = createSnapshotStore(unread)
  const update = (change: Partial<PastConversation>) => store.set({ ...store.getSnapshot(), ...change })
  let history: HistoryWindows | null = null
  const shown = () => ({ messages: history?.messages() ?? null, cursor: history?.cursor() ?? null })

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    async load() {
      if (history || store.getSnapshot().isLoading) return
      update({ isLoading: true, error: null })
      try {
        history = createHistoryWindows(await api.read({ ...call, conversationId }))
        update({ ...shown(), isLoading: false })
      } catch (error) {
        update({ isLoading: false, error: errorText(error, 'The conversation could not be loaded.') })
      }
    },
    async loadOlder() {
      const { cursor, isLoadingOlder } = store.getSnapshot()
      if (!cursor || isLoadingOlder) return
      update({ isLoadingOlder: true, olderError: null })
      try {
        history?.prepend(await api.read({ ...call, conversationId, cursor }), cursor)
        update({ ...shown(), isLoadingOlder: false })
      } catch (error) {
        update({ isLoadingOlder: false, olderError: errorText(error, 'Earlier messages could not be loaded.') })
      }
    },
  }
}

export function StepTranscript({ access, conversationId }: StepConversationProps) {
  const past = useMemo(() => createPastConversation(access, conversationId), [access, conversationId])
  const { messages, cursor, isLoading, error, isLoadingOlder, olderError } = useSyncExternalStore(
    past.subscribe,
    past.getSnapshot,
  )
  useEffect(() => void past.load(), [past])
  if (error) {
    return (
      <Callout
        tone="danger"
        description={error}
        action={
          <Button variant="outline" size="compact" onClick={() => void past.load()}>
            Try again
          </Button>
        }
      />
    )
  }
  if (messages?.length === 0 && !cursor) {
    return (
      <Text as="p" size="sm" tone="muted">
        No messages.
      </Text>
    )
  }
  return (
    <div className="flex flex-col gap-2">
      {cursor && (
        <div className="flex items-center justify-between gap-2">
          <Text size="sm" tone="muted">
            Showing the latest messages.
          </Text>
          <Button
            variant="ghost"
            size="compact"
            disabled={isLoadingOlder}
            focusableWhenDisabled
            onClick={() => void past.loadOlder()}
          >
            {isLoadingOlder ? 'Loading…' : 'Load earlier messages'}
          </Button>
        </div>
      )}
      <div className="flex h-96 overflow-hidden rounded-lg border border-line bg-bg">
        <AgentTranscript
          label="Step conversation"
          historical
          compact
          active={false}
          messages={messages ?? []}
          loading={isLoading || messages === null}
          loadingOlder={isLoadingOlder}
          hasOlderMessages={Boolean(cursor)}
          olderError={olderError}
          onLoadOlder={past.loadOlder}
          onOpenLink={access.openLink}
          renderRequest={renderPastRequest}
        />
      </div>
    </div>
  )
}
