import { dequal } from 'dequal/lite'
import { useEffect, useMemo, useState } from 'react'
import { isAccessLost } from '#shared/api-error.ts'
import { workspaceViewKey } from '#shared/keys.ts'
import { isPageSeen, onAttentionChange } from '#ui/base/common/page-attention.ts'
import { useRow } from '#ui/state/cache/use-collection.ts'
import { type ActivitySnapshot, activityThreads, pullRequestsPage } from './activity-records.ts'
import { type ActivityScope, knownExtras, readExtras, readPullRequests } from './read-activity.ts'
import type { SubagentActivity } from './subagent-tracker.ts'

/** The threads as they are now; where that is unknown, as they were last. */
export function activityThreadsOf(
  now: SubagentActivity | undefined,
  lastRows: unknown,
): NonNullable<ActivitySnapshot['subagents']> | null | undefined {
  if (now?.accessDenied) return null
  if (now && !now.unavailable) return { subagents: activityThreads(now.rows) ?? [], stale: now.stale ?? false }
  const known = activityThreads(lastRows)
  if (known) return { subagents: known, stale: now !== undefined }
  return now ? null : undefined
}

interface Reads extends Pick<ActivitySnapshot, 'pullRequests'> {
  readonly extras?: ReturnType<typeof knownExtras>
}

/** Reads anew whenever `moment` changes, and when somebody looks at the window again. */
export function useActivitySnapshot(
  scope: ActivityScope,
  conversationId: string,
  subagents: SubagentActivity | undefined,
  moment: string,
): ActivitySnapshot {
  const { data, agentId } = scope
  const [reads, setReads] = useState<Reads>(() => ({ extras: knownExtras(scope) }))
  const lastThreads = useRow(data.activityThreads, workspaceViewKey(agentId, conversationId))?.rows
  const lastPullRequests = useRow(data.activityPullRequests, agentId)?.page
  const isDenied = subagents?.accessDenied ?? false

  useEffect(() => {
    if (isDenied) return
    const end = new AbortController()
    const read = () => {
      if (isPageSeen()) void refresh(scope, end.signal, (change) => setReads((known) => ({ ...known, ...change })))
    }
    read()
    const stopFollowing = onAttentionChange(read)
    return () => {
      end.abort()
      stopFollowing()
    }
  }, [scope, isDenied, moment])

  return useMemo(() => {
    if (isDenied) return { subagents: null, pullRequests: null }
    const threads = activityThreadsOf(subagents, lastThreads)
    const pullRequests = reads.pullRequests ?? pullRequestsPage(lastPullRequests) ?? reads.pullRequests
    return {
      ...reads.extras,
      ...(threads !== undefined && { subagents: threads }),
      ...(pullRequests !== undefined && { pullRequests }),
    }
  }, [subagents, lastThreads, lastPullRequests, reads, isDenied])
}

/** What is read of an agent that was forgotten meanwhile is dropped. */
async function refresh(scope: ActivityScope, signal: AbortSignal, put: (change: Reads) => void): Promise<void> {
  const { data, agentId } = scope
  const generation = data.activityGeneration(agentId)
  const isCurrent = () => !signal.aborted && data.activityGeneration(agentId) === generation
  const extras = readExtras(scope).then(
    (read) => isCurrent() && put({ extras: read }),
    () => undefined,
  )
  try {
    const page = await readPullRequests(scope)
    if (!isCurrent()) return
    put({ pullRequests: pullRequestsPage(page) ?? null })
    if (!dequal(data.activityPullRequests.get(agentId)?.page, page))
      await data.saveActivityPullRequests(agentId, page, generation).catch(() => undefined)
  } catch (error) {
    if (!isCurrent()) return
    put({ pullRequests: null })
    if (isAccessLost(error)) await data.clearActivityPullRequests(agentId, generation).catch(() => undefined)
  }
  await extras
}
