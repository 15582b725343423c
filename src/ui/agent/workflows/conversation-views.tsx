import { useMemo, useState } from 'react'
import { lateComponent } from '#ui/base/common/late-component.tsx'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import type { RowOptions } from '#ui/conversation/transcript/view/transcript-context.ts'
import type { ConversationClient, ConversationRecord } from '#ui/state/conversation/types.ts'
import type { WorkflowAccess } from './run/run-store.ts'

const WorkflowRunCard = lateComponent(async () => (await import('./run/run-card.tsx')).WorkflowRunCard)
const WorkflowProposalView = lateComponent(
  async () => (await import('./proposal/proposal-view.tsx')).WorkflowProposalView,
)
const NeedsYouStack = lateComponent(async () => (await import('./needs-you/stack.tsx')).NeedsYouStack)

export interface WorkflowViewsHost {
  api: WorkflowAccess['api']
  organizationId: string
  agentId: string
  conversationId: string
  conversation: ConversationClient
  record: ConversationRecord
  agentName: string
  signIn: object
  onOpenThread: RowOptions['onOpenThread']
  onOpenLink: RowOptions['onOpenLink']
}

const isWaiting = ({ pending_question, waiting_runs, stopped_runs }: ConversationRecord): boolean =>
  Boolean(pending_question || waiting_runs?.length || stopped_runs?.length)

/** What a conversation shows of workflows. The functions stay the same while text streams, as the rows need it. */
export function useWorkflowViews(host: WorkflowViewsHost) {
  const { api, organizationId, agentId, conversationId, conversation, record, agentName } = host
  const { onOpenThread, onOpenLink, signIn } = host
  // Whoever gets another one reads everything anew.
  const access = useMemo(
    (): WorkflowAccess => ({ api, call: { organizationId, agentId }, openLink: onOpenLink, signIn }),
    [api, organizationId, agentId, onOpenLink, signIn],
  )
  const views = useMemo(() => {
    const openThread = onOpenThread && ((threadId: string, title: string) => onOpenThread(agentId, threadId, '', title))
    const renderWorkflowRun: RowOptions['renderWorkflowRun'] = (part) => (
      <WorkflowRunCard
        key={part.run_id}
        access={access}
        part={part}
        conversationId={conversationId}
        onOpenThread={openThread}
        fallback={<Skeleton shape="block" height={64} className="rounded-xl" />}
      />
    )
    const renderWorkflowProposal: RowOptions['renderWorkflowProposal'] = ({ proposal_id, summary }) => (
      <WorkflowProposalView
        key={proposal_id}
        access={access}
        conversation={conversation}
        proposalId={proposal_id}
        summary={summary}
        fallback={<Skeleton shape="block" height={360} className="rounded-xl" />}
      />
    )
    return { openThread, renderWorkflowRun, renderWorkflowProposal }
  }, [access, agentId, conversationId, conversation, onOpenThread])

  // What was answered there stays to be seen.
  const [hasWaited, setHasWaited] = useState(false)
  if (!hasWaited && isWaiting(record)) setHasWaited(true)
  const { openThread, renderWorkflowRun, renderWorkflowProposal } = views
  const waiting = hasWaited && (
    <NeedsYouStack
      access={access}
      conversation={conversation}
      conversationId={conversationId}
      agentName={agentName}
      onOpenThread={openThread}
      fallback={null}
    />
  )
  return { renderWorkflowRun, renderWorkflowProposal, waiting }
}
