import { useEffect, useMemo, useSyncExternalStore } from 'react'
import { isPageSeen, onAttentionChange } from '#ui/base/common/page-attention.ts'
import { Skeleton } from '#ui/base/kit/skeleton.tsx'
import { Text } from '#ui/base/kit/text.tsx'
import type { ConversationClient } from '#ui/state/conversation/types.ts'
import type { WorkflowAccess } from '../run/run-store.ts'
import { webAsset } from '../texts/web-asset.ts'
import { WorkflowProposalCard } from './proposal-card.tsx'

export interface WorkflowProposalViewProps {
  access: WorkflowAccess
  conversation: ConversationClient
  proposalId: string
  summary: string
}

function useWorkflowProposal({ access, conversation, proposalId }: WorkflowProposalViewProps) {
  const store = useMemo(() => {
    const { organizationId, agentId } = access.call
    return conversation.workflowProposal(access.api, organizationId, agentId, proposalId, isPageSeen)
  }, [access, conversation, proposalId])
  useEffect(() => onAttentionChange(store.wake), [store])
  return { ...useSyncExternalStore(store.subscribe, store.getSnapshot), store }
}

/** A proposed workflow in a conversation. Whoever shows it keys it by the proposal's id. */
export function WorkflowProposalView(props: WorkflowProposalViewProps) {
  const { proposal, unavailable, loadError, saving, revising, saveError, store } = useWorkflowProposal(props)
  if (!proposal) {
    const problem = unavailable ? 'This proposal is no longer available.' : loadError
    return <WorkflowProposalPlaceholder summary={props.summary} problem={problem} />
  }
  return (
    <WorkflowProposalCard
      {...{ proposal, saving, revising, saveError }}
      onSave={(shown) => void store.save(shown)}
      onRevise={(shown, model, reasoning) => void store.revise(shown, model, reasoning)}
      assetUrl={webAsset}
    />
  )
}

function WorkflowProposalPlaceholder({ summary, problem }: { summary: string; problem: string | null }) {
  if (!problem) return <Skeleton shape="block" height={360} className="rounded-xl" aria-label="Loading proposal" />
  return (
    <div className="w-full rounded-xl border border-line bg-raised px-4 py-3.5">
      <Text as="p" weight="medium" breakWords>
        {summary}
      </Text>
      <Text as="p" tone="muted" breakWords>
        {problem}
      </Text>
    </div>
  )
}
