import { useState } from 'react'
import { errorText } from '#shared/api-error.ts'
import { isBlank } from '#shared/checks.ts'
import { mainConversation } from '#shared/keys.ts'
import { Button } from '#ui/base/kit/button.tsx'
import { iconRegistry } from '#ui/base/kit/icons/registry.ts'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import type { ConversationThread } from '#ui/state/conversation/types.ts'
import type { WorkspaceController, WorkspaceSnapshot } from '#ui/state/controller/types.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { lastFailure } from '../last-failure.ts'
import { conversationScopeKey } from '../scope.ts'
import { useThreadTitle } from './thread-title.ts'

export interface ThreadHeaderProps {
  /** The open thread; null until it is read. */
  thread: ConversationThread | null
  /** The name of the conversation that the thread came from, when it is known. */
  parentTitle: string | null
  /** Opens the parent, with a text for its composer. Settles in any case. */
  onOpen: (conversationId: string, result?: string) => Promise<void>
  /** Goes back to where the person came from instead. */
  onBack?: (() => void) | undefined
  /** What the agent has found in this thread. */
  result?: string | null | undefined
}

const parentOf = (thread: ConversationThread | null): string => thread?.parent_conversation_id ?? mainConversation

/** The ways out of a thread. */
export function ThreadHeader({ thread, parentTitle, onOpen, onBack, result }: ThreadHeaderProps) {
  const [isOpening, setIsOpening] = useState(false)
  const title = onBack ? null : parentTitle
  const isDisabled = isOpening || thread === null

  async function open(carried?: string) {
    setIsOpening(true)
    await onOpen(parentOf(thread), carried)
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
    </>
  )
}

/** The agent's last word, once it has stopped working. */
function resultOf({ conversation }: WorkspaceSnapshot): string | null {
  if (!conversation || conversation.active) return null
  return conversation.messages.findLast(({ role, text }) => role === 'assistant' && !isBlank(text))?.text ?? null
}

const textLeftBehind = 'The result was not brought back. Open its thread to try again.'

/** Goes from a thread to another conversation of its agent, with a text for the composer there. */
async function leaveThread(workspace: WorkspaceController, conversationId: string, text?: string): Promise<void> {
  const scope = conversationScopeKey({ ...workspace.getShellSnapshot(), conversationId })
  lastFailure.set(null)
  try {
    await workspace.selectConversation(conversationId, text)
  } catch (error) {
    const snapshot = workspace.getShellSnapshot()
    const isElsewhere = conversationScopeKey(snapshot) !== scope
    // Whoever has opened something else meanwhile misses only the text, on the way back here.
    const message = isElsewhere ? text && textLeftBehind : errorText(error, 'Thread could not be opened.')
    // What is wrong with the conversation itself is told already.
    if (message && message !== snapshot.error) lastFailure.set({ scope, message })
  }
}

export function WorkspaceThreadHeader({ organizationId, agentId }: { organizationId: string; agentId: string }) {
  const { workspace, api } = useWorkspace()
  const thread = useShell((snapshot) => snapshot.conversation?.conversation.thread ?? null)
  const canGoBack = useShell((snapshot) => snapshot.canGoBack)
  const result = useShell(resultOf)
  const parentTitle = useThreadTitle(api, organizationId, agentId, thread && !canGoBack ? parentOf(thread) : null)

  function open(conversationId: string, carried?: string) {
    const left = leaveThread(workspace, conversationId, carried)
    focusComposer(agentId)
    return left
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
