import { conversationKey } from '#shared/keys.ts'
import type { WorkspaceController } from '#ui/state/controller/types.ts'

const noModel = { modelPolicy: { mode: 'platform_default' }, speed: 'regular' } as const

/**
 * Chosen for another plan, a model would bring that one back with the next message, in whichever conversation of the
 * agent. The person may have gone to another agent meanwhile.
 */
export function forgetChosenModels(
  workspace: Pick<WorkspaceController, 'getShellSnapshot' | 'setComposer'>,
  agentId: string,
): void {
  const { data, page, conversationId } = workspace.getShellSnapshot()
  const openDraftId = page?.selected_agent?.id === agentId ? conversationKey(agentId, conversationId) : null
  if (openDraftId) workspace.setComposer(agentId, (values) => ({ ...values, ...noModel }))
  for (const draft of data?.drafts.toArray ?? []) {
    const hasModel = draft.modelPolicy && 'provider' in draft.modelPolicy
    if (draft.agentId !== agentId || draft.id === openDraftId || !hasModel) continue
    data?.saveDraft({ ...(data.getDraft(draft.id) ?? draft), ...noModel }).catch(() => undefined)
  }
}
