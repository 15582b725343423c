import { useEffect, useState, useSyncExternalStore } from 'react'
import { refreshAgent } from '../../panel/refresh-agent.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import { forgetChosenModels } from './forget-chosen-models.ts'
import {
  createSubscriptionsController,
  type SubscriptionsController,
  type SubscriptionsState,
} from './subscriptions-controller.ts'

export interface PlanControl extends SubscriptionsState {
  readonly controller: SubscriptionsController
  makePrivate(): Promise<boolean>
}

/** On whose plan the open agent answers. It belongs to one agent, so its user carries the agent as `key`. */
export function usePlanControl(organizationId: string, agentId: string): PlanControl {
  const { workspace, api } = useWorkspace()
  const [controller] = useState(() => {
    const { session } = workspace.getShellSnapshot()
    const userId = session.state === 'signed_in' ? session.userId : ''
    const forgetModels = () => forgetChosenModels(workspace, agentId)
    return createSubscriptionsController({
      api,
      scope: { userId, organizationId, agentId },
      onPlanChosen: forgetModels,
      onModelApplied() {
        forgetModels()
        if (workspace.getShellSnapshot().page?.selected_agent?.id !== agentId) return
        workspace.settlePlanRejection(workspace.getShellSnapshot().planRejection)
        void workspace.refresh()
      },
    })
  })
  useEffect(() => controller.close, [controller])

  return {
    ...useSyncExternalStore(controller.subscribe, controller.getSnapshot),
    controller,
    makePrivate: () =>
      controller.makePrivate(async () => {
        const { data } = workspace.getShellSnapshot()
        if (!data || data.disposed) return
        await Promise.all([refreshAgent(data, agentId), workspace.refresh()])
      }),
  }
}
