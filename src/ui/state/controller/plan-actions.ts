import type { SubscriptionAction } from '../api/records.ts'
import type { ControllerState } from './state.ts'
import type { WorkspaceController } from './types.ts'

type PlanActions = Pick<WorkspaceController, 'usePlatformBilling' | 'reconnectPlan' | 'settlePlanRejection'>

/** The ways out when an agent cannot answer on a personal plan. */
export function createPlanActions(state: ControllerState, refresh: () => Promise<void>): PlanActions {
  const { sidebar } = state.api

  const settlePlanRejection: PlanActions['settlePlanRejection'] = (rejection) => {
    const { planRejection, error } = state.getSnapshot()
    if (rejection === null || planRejection !== rejection) return
    state.publish({ planRejection: null, ...(error === rejection.error && { error: null }) })
  }

  // Few people ever need it.
  const loadChange = () => import('./subscription-change.ts')

  async function run(
    chooseAction: (organizationId: string, agentId: string) => Promise<SubscriptionAction>,
  ): Promise<void> {
    const { agentId } = state
    const { organizationId, planRejection } = state.getSnapshot()
    if (organizationId === null || agentId === null || state.planAction) return
    // Closing the conversation aborts it: the change itself is carried out all the same.
    const action = new AbortController()
    const { signal } = action
    state.planAction = action
    try {
      const input = await chooseAction(organizationId, agentId)
      const { updateSubscriptionsAndWait } = await loadChange()
      await updateSubscriptionsAndWait({ api: sidebar, organizationId, agentId, input, signal })
      signal.throwIfAborted()
      settlePlanRejection(planRejection)
      await refresh()
    } catch (error) {
      if (!signal.aborted) throw error
    } finally {
      if (state.planAction === action) state.planAction = null
    }
  }

  return {
    settlePlanRejection,
    usePlatformBilling: () =>
      run(async (organizationId, agentId) => {
        const { platformBillingAction } = await loadChange()
        return platformBillingAction(await sidebar.subscriptions({ organizationId, agentId }))
      }),
    reconnectPlan: () => run(async () => ({ action_name: 'reconnect' })),
  }
}
