import { errorText, isApiStatus, isConflict, isRefusal, TavApiError } from '#shared/api-error.ts'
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
  /** Both answer true once the service has confirmed the change. */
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
const stillUnknown = 'No answer has come yet. Checking what became of it…'

/** A change whose answer was lost. */
interface LostChange {
  readonly flag: 'saving' | 'revising'
  readonly error: string
  isMade(read: WorkflowProposal): boolean
}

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
  /** Until the proposal is read again nothing can be pressed: saved a second time, a workflow turns itself on. */
  let lost: LostChange | null = null

  const update = (change: Partial<WorkflowProposalState>): void => store.set({ ...store.getSnapshot(), ...change })
  const isChanging = (): boolean => store.getSnapshot().saving || store.getSnapshot().revising
  const isMissing = (): boolean => lost !== null || (!store.getSnapshot().proposal && !store.getSnapshot().unavailable)

  function settleLost(read: WorkflowProposal | null): Partial<WorkflowProposalState> {
    if (!lost) return {}
    const { flag, error, isMade } = lost
    lost = null
    return { [flag]: false, saveError: read && !isMade(read) ? error : null }
  }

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
        : { loadError: errorText(error, 'Failed to refresh status'), ...(lost && { saveError: stillUnknown }) }
    }
    isLoading = false
    if (startedAt === changes) update({ ...result, ...(result.proposal !== undefined && settleLost(result.proposal)) })
    if (mustRefresh) wake()
    else poll()
  }

  const wake = (): void => {
    if (isPaused || (isChanging() && !lost) || listenerCount === 0 || !isVisible()) return
    if (mustRefresh || isMissing()) void load()
  }

  const change = async (
    flag: LostChange['flag'],
    proposal: WorkflowProposal,
    send: () => Promise<WorkflowProposal>,
    isMade: LostChange['isMade'],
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
      // A cut line has nothing to say to a person.
      const saveError = error instanceof TavApiError ? errorText(error, fallback) : fallback
      mustRefresh ||= isConflict(error) || !isRefusal(error)
      if (isRefusal(error)) update({ saveError, [flag]: false })
      else lost = { flag, error: saveError, isMade }
      return false
    } finally {
      wake()
      poll()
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
        ({ saved, starts }) => (proposal.saved ? starts?.on === true : Boolean(saved)),
        `The workflow could not be ${proposal.saved ? 'turned on' : 'saved'}. Try again.`,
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
        ({ digest }) => digest !== proposal.digest,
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
