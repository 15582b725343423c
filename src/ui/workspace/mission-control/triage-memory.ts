import { createSnapshotStore, type SnapshotStore } from '#shared/snapshot-store.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { Dismissal } from './attention.ts'
import { createRelevanceVerdicts, type RelevanceVerdicts } from './relevance-verdicts.ts'

/** What one person put aside in one organization, and what the service judged for them, until the page ends. */
export interface TriageMemory {
  readonly dismissed: SnapshotStore<Readonly<Record<string, Dismissal>>>
  readonly relevance: RelevanceVerdicts
}

const memories = new Map<string, TriageMemory>()

/** `workspace` names the person and the organization: nobody gets what was judged for somebody else. */
export function triageMemoryOf(workspace: string, organizationId: string, api: ApiClient): TriageMemory {
  const known = memories.get(workspace)
  if (known) return known
  const memory: TriageMemory = {
    dismissed: createSnapshotStore({}),
    relevance: createRelevanceVerdicts({
      relevance: (agentIds) => api.missionControlRelevance({ organizationId, agentIds }),
      feedback: (feedback) => api.missionControlFeedback({ organizationId, feedback }),
    }),
  }
  memories.set(workspace, memory)
  return memory
}
