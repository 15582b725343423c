import { useCallback, useMemo, useState, useSyncExternalStore } from 'react'
import { conversationKey } from '#shared/keys.ts'
import { followRows } from '#ui/state/cache/follow-rows.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import { agentsControllingComputer } from './controlling.ts'

const sessionStartedAt = performance.timeOrigin

/** One tick a second for what goes out of date by itself. */
const rosterClock = {
  subscribe(onTick: () => void): () => void {
    const timer = setInterval(onTick, 1000)
    return () => clearInterval(timer)
  },
}

const joint = '\n'

/**
 * The ids of the agents that use a computer right now; the same set until they change. `followedId` is the conversation
 * whose stream is open.
 */
export function useAgentsControllingComputer(
  data: WorkspaceCache | null,
  followedId: string | null,
): ReadonlySet<string> {
  const [followedAt] = useState(() => new Map<string, number>())
  const subscribe = useCallback(
    (onChange: () => void) => {
      if (!data) return () => undefined
      const stopRows = followRows(data.conversations, onChange)
      const stopClock = rosterClock.subscribe(() => {
        if (followedId !== null) followedAt.set(followedId, Date.now())
        onChange()
      })
      return () => {
        stopRows()
        stopClock()
      }
    },
    [data, followedId, followedAt],
  )
  const ids = useSyncExternalStore(subscribe, () =>
    data
      ? agentsControllingComputer(data.conversations.toArray, sessionStartedAt, Date.now(), followedAt).join(joint)
      : '',
  )
  return useMemo(() => new Set(ids.split(joint)), [ids])
}

/** What the person has left with an agent: a message that has not been confirmed yet, or something half written. */
export type UnsentWords = 'message' | 'draft'

function unsentWords(data: WorkspaceCache, agentId: string): UnsentWords | null {
  const draft = data.getDraft(data.selections.get(agentId)?.draftId ?? conversationKey(agentId))
  if (draft?.operation) return 'message'
  return draft?.text || draft?.attachments?.length ? 'draft' : null
}

export function useUnsentWords(data: WorkspaceCache, agentId: string): UnsentWords | null {
  const subscribe = useCallback(
    (onChange: () => void) => {
      const stops = [
        followRows(data.drafts, onChange),
        followRows(data.selections, onChange),
        data.subscribeDraftAttachments(onChange),
      ]
      return () => stops.forEach((stop) => stop())
    },
    [data],
  )
  return useSyncExternalStore(subscribe, () => unsentWords(data, agentId))
}
