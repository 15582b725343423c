import { useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { isBlank } from '#shared/checks.ts'
import { mainConversation } from '#shared/keys.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { Text } from '#ui/base/kit/text.tsx'
import type { ConversationThread } from '#ui/state/conversation/types.ts'
import type { WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { useShell, useWorkspace } from '../workspace-context.ts'
import { focusComposer } from './composer-focus.ts'
import { useThreadTitle } from './thread-title.ts'

export interface ThreadHeaderProps {
  /** The open thread; null until it is read. */
  thread: ConversationThread | null
  /** The name of the conversation that the thread came from, when it is known. */
  parentTitle: string | null
  /** Opens the parent, with a text for its composer. */
  onOpen: (conversationId: string, result?: string) => Promise<void>
  /** Goes back to where the person came from instead. */
  onBack?: (() => void) | undefined
  /** What the agent has found in this thread. */
  result?: string | null | undefined
}

const parentOf = (thread: ConversationThread | null): string =>
  typeof thread?.parent_conversation_id === 'string' ? thread.parent_conversation_id : mainConversation

/** The ways out of a thread. */
export function ThreadHeader({ thread, parentTitle, onOpen, onBack, result }: ThreadHeaderProps) {
  const [isOpening, setIsOpening] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const title = onBack ? null : parentTitle
  const isDisabled = isOpening || thread === null

  async function open(carried?: string) {
    setIsOpening(true)
    setError(null)
    try {
      await onOpen(parentOf(thread), carried)
    } catch (thrown) {
      setError(errorText(thrown, 'Thread could not be opened.'))
    }
    setIsOpening(false)
  }

  return (
    <>
      <Button
        variant="floating"
        size="compact-md"
        shape="pill"
        icon={iconRegistry.ArrowLeft}
        aria-label={title ? `Back to ${title}` : 'Back'}
        disabled={isDisabled}
        onClick={onBack ?? (() => void open())}
        className="shadow-popover-faint"
      >
        <span className="hidden @min-[30rem]/header:inline">Back</span>
      </Button>
      {result && (
        <Button variant="quiet" size="compact-md" disabled={isDisabled} onClick={() => void open(result)}>
          Bring result back
        </Button>
      )}
      {error && (
        <Text role="alert" size="sm" tone="danger" truncate title={error} className="max-w-40">
          {error}
        </Text>
      )}
    </>
  )
}

/** The agent's last word, once it has stopped working. */
function resultOf({ conversation }: WorkspaceSnapshot): string | null {
  if (!conversation || conversation.active) return null
  return conversation.messages.findLast(({ role, text }) => role === 'assistant' && !isBlank(text))?.text ?? null
}

export function WorkspaceThreadHeader({ organizationId, agentId }: { organizationId: string; agentId: string }) {
  const { workspace, api } = useWorkspace()
  const thread = useShell((snapshot) => snapshot.conversation?.conversation.thread ?? null)
  const canGoBack = useShell((snapshot) => snapshot.canGoBack)
  const result = useShell(resultOf)
  const parentTitle = useThreadTitle(api, organizationId, agentId, thread && !canGoBack ? parentOf(thread) : null)

  async function open(conversationId: string, carried?: string) {
    await workspace.selectConversation(conversationId, carried)
    focusComposer()
  }
  function goBack() {
    workspace.goBack()
    focusComposer()
  }
  return (
    <ThreadHeader
      thread={thread}
      parentTitle={parentTitle}
      onOpen={open}
      onBack={canGoBack ? goBack : undefined}
      result={result}
    />
  )
}
