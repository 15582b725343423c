import { useState, useSyncExternalStore } from 'react'
import { lateCode } from '#ui/base/common/late-code.ts'
import { focusComposer } from '#ui/conversation/composer/composer-focus.ts'
import { describeReplyError } from '#ui/state/controller/reply-error.ts'
import { ConversationNotice } from '../chrome/conversation-notice.tsx'
import { lastFailure } from '../last-failure.ts'
import { conversationScopeKey } from '../scope.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { ComputerStatus } from './agent-starting.tsx'
import { conversationError } from './show-conversation.ts'
import { UsageNotice } from './usage-notice.tsx'

const usePlanNotice = lateCode(() => import('#ui/agent/models/plan-rejection-notice.tsx'), { isRare: true })

/** What has to be said about the conversation, in a column below its header. */
export function ConversationNotices() {
  return (
    <div className="pointer-events-none absolute inset-x-0 top-14 in-data-tabs:top-24 z-30 mx-auto flex w-[min(100%-3rem,var(--container-talk))] flex-col items-center gap-2 in-data-pinned:right-72 in-data-pinned:w-[min(100%-21rem,var(--container-talk))]">
      <ComputerStatus />
      <ConversationError />
      <LastFailure />
      <UsageNotice />
      <DeletionCleanup />
    </div>
  )
}

function ConversationError() {
  const { workspace } = useWorkspace()
  const error = useShell(conversationError)
  const planRejection = useShell((snapshot) => snapshot.planRejection)
  const isAboutPlan = planRejection !== null && planRejection.error === error
  const planNotice = usePlanNotice(isAboutPlan)
  const agentId = useShell(({ page }) => page?.selected_agent?.id)
  const [dismissed, setDismissed] = useState<string | null>(null)
  if (error !== dismissed && dismissed !== null) setDismissed(null)
  if (error === null || error === dismissed) return null
  if (isAboutPlan) return planNotice && <planNotice.PlanRejectionNotice rejection={planRejection} />

  const { message, retry } = describeReplyError(error)
  const reopen = () => {
    const { conversationId } = workspace.getShellSnapshot()
    void workspace.selectAgent(agentId, { conversationId, recordHistory: false })
    focusComposer()
  }
  const dismiss = () => {
    setDismissed(error)
    focusComposer()
  }
  return (
    <ConversationNotice
      message={message}
      action="Retry"
      onAction={retry && agentId !== undefined ? reopen : undefined}
      onDismiss={dismiss}
    />
  )
}

function LastFailure() {
  const failure = useSyncExternalStore(lastFailure.subscribe, lastFailure.getSnapshot)
  const scope = useShell(conversationScopeKey)
  if (failure?.scope !== scope) return null
  const dismiss = () => {
    lastFailure.set(null)
    focusComposer()
  }
  return <ConversationNotice message={failure.message} onDismiss={dismiss} />
}

/** What is left of an agent that was deleted is being removed from this computer. */
function DeletionCleanup() {
  const { workspace } = useWorkspace()
  const error = useShell((snapshot) => snapshot.deletionCleanupError)
  const isPending = useShell((snapshot) => snapshot.deletionCleanupPending)
  const [isRetry, setIsRetry] = useState(false)
  if (error === null && !isPending) return null
  const retry = async () => {
    setIsRetry(true)
    await workspace.retryDeletionCleanup()
    setIsRetry(false)
  }
  return (
    <ConversationNotice
      message={error === null ? 'Finishing deletion…' : describeReplyError(error).message}
      tone={error === null ? 'status' : 'error'}
      action="Retry cleanup"
      pending={isPending}
      pendingLabel="Retrying…"
      // There is nothing to retry before the first try has failed.
      onAction={error !== null || isRetry ? () => void retry() : undefined}
    />
  )
}
