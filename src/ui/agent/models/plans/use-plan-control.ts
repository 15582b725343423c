import { useEffect, useState, useSyncExternalStore } from 'react'
import { conversationKey } from '#shared/keys.ts'
import { refreshAgent } from '../../panel/refresh-agent.ts'
import { useWorkspace } from '#ui/state/workspace-context.ts'
import {
  createSubscriptionsController,
  type SubscriptionsController,
  type SubscriptionsState,
} from './subscriptions-controller.ts'

export interface PlanControl extends SubscriptionsState {
  readonly controller: SubscriptionsController
  makePrivate(): Promise<boolean>
}

const noModel = { modelPolicy: { mode: 'platform_default' }, speed: 'regular' } as const

/** On whose plan the open agent answers. It belongs to one agent, so its user carries the agent as `key`. */
export function usePlanControl(organizationId: string, agentId: string): PlanControl {
  const { workspace, api } = useWorkspace()
  const [controller] = useState(() => {
    const { session, conversationId } = workspace.getShellSnapshot()
    const userId = session.state === 'signed_in' ? session.userId : ''
    /** A change is carried out although the person has gone to another agent. */
    const isAgentOpen = () => workspace.getShellSnapshot().page?.selected_agent?.id === agentId
    // Chosen for another plan, a model would bring that one back with the next message.
    const forgetModel = () => {
      if (isAgentOpen()) return workspace.setComposer(agentId, (values) => ({ ...values, ...noModel }))
      const { data } = workspace.getShellSnapshot()
      const draft = data?.getDraft(conversationKey(agentId, conversationId))
      if (draft) data?.saveDraft({ ...draft, ...noModel }).catch(() => undefined)
    }
    return createSubscriptionsController({
      api,
      scope: { userId, organizationId, agentId },
      onPlanChosen: forgetModel,
      onModelApplied() {
        forgetModel()
        if (!isAgentOpen()) return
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
