import { useDeferredValue, useEffect, useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { mainConversation, workspaceViewKey } from '#shared/keys.ts'
import { useShell, useWorkspace } from '#ui/state/workspace-context.ts'
import { useSubagentActivity } from '../../activity/use-subagents.ts'
import type { AttentionDigest } from '../digest.ts'
import { useMission } from '../mission-context.ts'
import { AgentMap } from './agent-map.tsx'
import { type ThreadsByAgent, withLiveRows } from './map-threads.ts'
import { createThreadsLoader } from './threads-loader.ts'

export interface AgentMapHostProps {
  digest: AttentionDigest
  onOpenAgent: (agentId: string) => void
  onOpenThread: (agentId: string, threadId: string) => void
}

/** Reads the threads of all agents for as long as the map is shown. */
export function AgentMapHost({ digest, onOpenAgent, onOpenThread }: AgentMapHostProps) {
  const { api } = useWorkspace()
  const { triage } = useMission()
  const { organizationId } = triage
  const subagents = useSubagentActivity()
  const conversationId = useShell((snapshot) => snapshot.conversationId)
  const [loader] = useState(() =>
    createThreadsLoader((agentId, signal) =>
      api.conversations.threads({ organizationId, agentId, conversationId: mainConversation, signal }),
    ),
  )
  const latest = useRef(digest)
  useLayoutEffect(() => {
    latest.current = digest
  })
  useEffect(
    () =>
      loader.start(
        () =>
          new Map(
            latest.current.items
              .filter(({ bucket }) => bucket !== 'quiet')
              .map(({ agentId, bucket, at }) => [agentId, `${bucket} ${at}`]),
          ),
      ),
    [loader],
  )
  const read = useSyncExternalStore(loader.subscribe, loader.getSnapshot)
  const threads = useMemo<ThreadsByAgent>(
    () =>
      Object.fromEntries(
        Object.entries(read).map(([agentId, entry]) => [
          agentId,
          [agentId, workspaceViewKey(agentId, conversationId)].reduce(
            (known, key) => withLiveRows(known, subagents[key]),
            entry,
          ),
        ]),
      ),
    [read, subagents, conversationId],
  )
  return (
    <AgentMap
      items={digest.items}
      threads={useDeferredValue(threads)}
      onOpenAgent={onOpenAgent}
      onOpenThread={onOpenThread}
    />
  )
}
