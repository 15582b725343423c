import { useSyncExternalStore } from 'react'
import type { HostedCodexScope } from '#bridge/local-agents.ts'
import type { LocalConversationRecord } from '#shared/local-agents/records.ts'
import { createSnapshotStore } from '#shared/snapshot-store.ts'
import type { HostedCodexClient } from '#ui/state/local-agents/hosted-codex.ts'

export interface HostedCodexState {
  readonly orletId: string
  readonly scope: HostedCodexScope
  readonly client: HostedCodexClient
  /** The newest first. */
  readonly threads: readonly LocalConversationRecord[]
}

/** What the selected agent has with Codex on this computer. Null until its code has come, and where there is none. */
export const hostedCodex = createSnapshotStore<HostedCodexState | null>(null)

export function useHostedCodex(orletId: string | undefined): HostedCodexState | null {
  const state = useSyncExternalStore(hostedCodex.subscribe, hostedCodex.getSnapshot)
  return state?.orletId === orletId ? state : null
}
