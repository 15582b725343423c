import { useMemo, useSyncExternalStore } from 'react'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { subagentTrackerFor } from '../activity/shared-subagent-tracker.ts'
import { sessionKey, workspaceKey } from '../scope.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { type AttentionSnapshot, type AttentionSource, createAttentionSource } from './attention-source.ts'
import { type TriageMemory, triageMemoryOf } from './triage-memory.ts'

export interface Triage {
  readonly source: AttentionSource
  readonly memory: TriageMemory
  readonly organizationId: string
  /** Of the person and the organization. */
  readonly workspaceKey: string
}

/** One for each opened workspace, whoever asks. */
const known = new WeakMap<WorkspaceCache, Triage>()

function triageOf(data: WorkspaceCache, api: ApiClient, organizationId: string, workspace: string, session: string) {
  const existing = known.get(data)
  if (existing) return existing
  const memory = triageMemoryOf(workspace, organizationId, api)
  const subagents = subagentTrackerFor(api.workspace, organizationId, session)
  const source = createAttentionSource({ data, subagents, memory })
  const triage: Triage = { source, memory, organizationId, workspaceKey: workspace }
  known.set(data, triage)
  return triage
}

/** Null until the workspace is open. */
export function useTriage(): Triage | null {
  const { api } = useWorkspace()
  const data = useShell((snapshot) => snapshot.data)
  const organizationId = useShell((snapshot) => snapshot.organizationId)
  const workspace = useShell(workspaceKey)
  const session = useShell(sessionKey)
  return useMemo(
    () =>
      data && organizationId !== null && workspace !== null && session !== null
        ? triageOf(data, api, organizationId, workspace, session)
        : null,
    [data, api, organizationId, workspace, session],
  )
}

const noSubscription = () => () => undefined

/** The part of the digest that `select` takes. It must be a plain value, or keep its identity. */
export function useAttention<T>(triage: Triage | null, select: (snapshot: AttentionSnapshot | null) => T): T {
  return useSyncExternalStore(triage?.source.subscribe ?? noSubscription, () =>
    select(triage?.source.getSnapshot() ?? null),
  )
}
