import { useEffect, useMemo, useSyncExternalStore } from 'react'
import { workspaceViewKey } from '#shared/keys.ts'
import { sessionKey } from '../scope.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { subagentTrackerFor } from './shared-subagent-tracker.ts'
import type { SubagentActivity, SubagentSnapshot, SubagentTracker } from './subagent-tracker.ts'

const nobody: SubagentSnapshot = {}

function useTracker(): SubagentTracker | null {
  const { api } = useWorkspace()
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const scope = useShell(sessionKey)
  return useMemo(
    () => (organizationId === null || scope === null ? null : subagentTrackerFor(api.workspace, organizationId, scope)),
    [api, organizationId, scope],
  )
}

/** What the helpers of the agents are doing, by `workspaceViewKey`. */
export function useSubagentActivity(): SubagentSnapshot {
  const tracker = useTracker()
  return useSyncExternalStore(tracker?.subscribe ?? noSubscription, () => tracker?.getSnapshot() ?? nobody)
}

/** Those of one conversation, as long as somebody watches them. */
export function useSubagentActivityOf(agentId: string, conversationId: string): SubagentActivity | undefined {
  const tracker = useTracker()
  const key = workspaceViewKey(agentId, conversationId)
  return useSyncExternalStore(tracker?.subscribe ?? noSubscription, () => tracker?.getSnapshot()[key])
}

const noSubscription = () => () => undefined

/** Watches the helpers of the conversation on the screen most closely, for as long as it is there. */
export function useFocusedSubagents(): void {
  const { workspace } = useWorkspace()
  const tracker = useTracker()
  const agentId = useShell(({ page, conversation }) => (conversation ? page?.selected_agent?.id : undefined)) ?? null
  const conversationId = useShell((snapshot) => snapshot.conversationId)
  const isActive = useShell(({ conversation }) => conversation?.active ?? false)

  useEffect(() => {
    tracker?.focus(agentId, conversationId, isActive)
  }, [tracker, agentId, conversationId, isActive])

  useEffect(() => {
    if (!tracker) return
    // What is cached of it is read again if the agent comes back.
    const stopListening = tracker.onAccessDenied((deniedId) => {
      workspace
        .getShellSnapshot()
        .data?.clearActivity(deniedId)
        .catch(() => undefined)
    })
    return () => {
      stopListening()
      tracker.focus(null)
    }
  }, [tracker, workspace])
}
