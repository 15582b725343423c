import { errorText, isApiStatus, isConflict } from '#shared/api-error.ts'
import type { Clock } from '#shared/clock.ts'
import { createSnapshotStore, type ReadableStore } from '#shared/snapshot-store.ts'
import type { ApiClient } from '../api/api-client.ts'
import type { WorkflowProposal } from '../api/workflow-records.ts'
import { createTimer } from './timer.ts'

export type { WorkflowProposal } from '../api/workflow-records.ts'

/** The calls of one workflow proposal. */
export type WorkflowProposalApi = Pick<
  ApiClient['conversations'],
  'workflowProposal' | 'saveWorkflowProposal' | 'reviseWorkflowProposal'
>

export interface WorkflowProposalState {
  readonly proposal: WorkflowProposal | null
  /** The service has no such proposal. */
  readonly unavailable: boolean
  readonly loadError: string | null
  readonly saving: boolean
  readonly revising: boolean
  readonly saveError: string | null
}

export interface WorkflowProposalStore extends ReadableStore<WorkflowProposalState> {
  /** Loads when something is missing and somebody looks. */
  wake(): void
  /** The conversation's activity has just ended. */
  turnEnded(): void
  /** Both answer false when the change was not made. */
  save(proposal: WorkflowProposal): Promise<boolean>
  revise(proposal: WorkflowProposal, model: string, reasoning: string | null): Promise<boolean>
  pause(): void
  resume(): void
}

interface ProposalAddress {
  readonly organizationId: string
  readonly agentId: string
  readonly proposalId: string
}

const pollMs = 5000

/** Follows one proposal until the service has it, and changes it. */
export function createWorkflowProposalStore(
  api: WorkflowProposalApi,
  { organizationId, agentId, proposalId }: ProposalAddress,
  clock: Clock,
  isVisible: () => boolean,
): WorkflowProposalStore {
  const store = createSnapshotStore<WorkflowProposalState>({
    proposal: null,
    unavailable: false,
    loadError: null,
    saving: false,
    revising: false,
    saveError: null,
  })
  const timer = createTimer(clock)
  let listenerCount = 0
  let isPaused = false
  let isLoading = false
  let mustRefresh = false
  /** Answers of loads that began before the last change count for nothing. */
  let changes = 0

  const update = (change: Partial<WorkflowProposalState>): void => store.set({ ...store.getSnapshot(), ...change })
  const isChanging = (): boolean => store.getSnapshot().saving || store.getSnapshot().revising
  const isMissing = (): boolean => !store.getSnapshot().proposal && !store.getSnapshot().unavailable

  const poll = (): void => {
    if (listenerCount === 0 || isPaused || !isMissing()) return timer.stop()
    timer.start(pollMs, () => (isVisible() ? void load() : poll()))
  }

  const load = async (): Promise<void> => {
    if (isLoading) return
    isLoading = true
    mustRefresh = false
    timer.stop()
    const startedAt = changes
    let result: Partial<WorkflowProposalState>
    try {
      const proposal = await api.workflowProposal({ organizationId, agentId, proposalId })
      result = { proposal, unavailable: false, loadError: null }
    } catch (error) {
      result = isApiStatus(error, 404)
        ? { proposal: null, unavailable: true, loadError: null }
        : { loadError: errorText(error, 'Failed to refresh status') }
    }
    isLoading = false
    if (startedAt === changes) update(result)
    if (mustRefresh) wake()
    else poll()
  }

  const wake = (): void => {
    if (isPaused || isChanging() || listenerCount === 0 || !isVisible()) return
    if (mustRefresh || isMissing()) void load()
  }

  const change = async (
    flag: 'saving' | 'revising',
    proposal: WorkflowProposal,
    send: () => Promise<WorkflowProposal>,
    fallback: string,
  ): Promise<boolean> => {
    if (isChanging() || proposal !== store.getSnapshot().proposal) return false
    changes++
    timer.stop()
    update({ [flag]: true, saveError: null })
    try {
      const changed = await send()
      update({ proposal: changed, unavailable: false, loadError: null, [flag]: false })
      return true
    } catch (error) {
      if (isConflict(error)) mustRefresh = true
      update({ saveError: errorText(error, fallback), [flag]: false })
      return false
    } finally {
      wake()
    }
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe(listener) {
      const unsubscribe = store.subscribe(listener)
      let isSubscribed = true
      listenerCount++
      wake()
      poll()
      return () => {
        if (!isSubscribed) return
        isSubscribed = false
        unsubscribe()
        listenerCount--
        if (listenerCount === 0) timer.stop()
      }
    },
    wake,
    turnEnded() {
      const { proposal } = store.getSnapshot()
      const isOpen = proposal
        ? proposal.saved
          ? proposal.starts != null && proposal.starts.on !== true
          : !proposal.stale && !proposal.error
        : isLoading
      if (!isOpen) return
      mustRefresh = true
      wake()
    },
    save: (proposal) =>
      change(
        'saving',
        proposal,
        () => api.saveWorkflowProposal({ organizationId, agentId, proposalId, digest: proposal.digest }),
        'The workflow could not be saved. Try again.',
      ),
    revise: (proposal, model, reasoning) =>
      change(
        'revising',
        proposal,
        () =>
          api.reviseWorkflowProposal({
            organizationId,
            agentId,
            proposalId,
            revision: { digest: proposal.digest, model, reasoning },
          }),
        'The model could not be changed. Try again.',
      ),
    pause() {
      isPaused = true
      timer.stop()
    },
    resume() {
      isPaused = false
      wake()
      poll()
    },
  }
}
