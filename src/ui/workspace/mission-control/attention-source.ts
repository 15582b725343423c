import { dequal } from 'dequal/lite'
import { type Clock, systemClock } from '#shared/clock.ts'
import type { ReadableStore } from '#shared/snapshot-store.ts'
import { isPageSeen, onAttentionChange } from '#ui/base/common/page-attention.ts'
import { minuteClock } from '#ui/base/common/minute-clock.ts'
import type { AgentSummary } from '#ui/state/api/records.ts'
import { followRows } from '#ui/state/cache/follow-rows.ts'
import type { WorkspaceCache } from '#ui/state/cache/types.ts'
import type { SubagentSnapshot } from '../activity/subagent-tracker.ts'
import type { AttentionItem } from './attention.ts'
import {
  type AttentionDigest,
  buildAttentionDigest,
  type MainConversations,
  mainConversationsOf,
  relevanceCandidates,
} from './digest.ts'
import type { TriageMemory } from './triage-memory.ts'

export interface AttentionSnapshot {
  readonly digest: AttentionDigest
  readonly agents: ReadonlyMap<string, AgentSummary>
  readonly mains: MainConversations
}

/** The one digest that the button and the screen share. Null until it is first built. */
export type AttentionSource = ReadableStore<AttentionSnapshot | null>

export interface AttentionSourceOptions {
  readonly data: Pick<WorkspaceCache, 'roster' | 'conversations'>
  readonly subagents: ReadableStore<SubagentSnapshot>
  readonly memory: TriageMemory
  readonly clock?: Pick<Clock, 'after'>
}

/** At a start the conversations arrive one by one, and a reply changes its conversation many times. */
const gatherMs = 500

const hasSameEntries = <K, V>(a: ReadonlyMap<K, V>, b: ReadonlyMap<K, V>) =>
  a.size === b.size && [...a].every(([key, value]) => b.get(key) === value)

/** The earlier items where nothing about them changed, and the earlier list when that is true of all. */
function keepItems(before: readonly AttentionItem[], after: readonly AttentionItem[]): readonly AttentionItem[] {
  const known = new Map(before.map((item) => [item.agentId, item]))
  const kept = after.map((item) => {
    const earlier = known.get(item.agentId)
    return earlier && dequal(earlier, item) ? earlier : item
  })
  return kept.length === before.length && kept.every((item, index) => item === before[index]) ? before : kept
}

function keepSnapshot(before: AttentionSnapshot | null, after: AttentionSnapshot): AttentionSnapshot {
  if (!before) return after
  const items = keepItems(before.digest.items, after.digest.items)
  const isSameDigest = items === before.digest.items && after.digest.generatedAt === before.digest.generatedAt
  const digest = isSameDigest ? before.digest : { ...after.digest, items }
  const agents = hasSameEntries(before.agents, after.agents) ? before.agents : after.agents
  const mains = hasSameEntries(before.mains, after.mains) ? before.mains : after.mains
  const isSame = digest === before.digest && agents === before.agents && mains === before.mains
  return isSame ? before : { digest, agents, mains }
}

export function createAttentionSource({
  data,
  subagents,
  memory: { dismissed, relevance },
  clock = systemClock,
}: AttentionSourceOptions): AttentionSource {
  const listeners = new Set<() => void>()
  let snapshot: AttentionSnapshot | null = null
  let cancelBuild: (() => void) | null = null
  let stopFollowing: (() => void) | null = null

  function build(): void {
    cancelBuild?.()
    cancelBuild = null
    const roster = data.roster.toArray
    const mains = mainConversationsOf(data.conversations.toArray)
    const activity = subagents.getSnapshot()
    const sources = {
      roster,
      mains,
      running: (agentId: string) => activity[agentId]?.running ?? 0,
      now: minuteClock.getSnapshot(),
      dismissed: dismissed.getSnapshot(),
    }
    let digest = buildAttentionDigest(sources)
    const verdicts = relevance.watch(relevanceCandidates(digest))
    if (verdicts.size > 0) digest = buildAttentionDigest({ ...sources, relevance: verdicts })
    const agents = new Map(roster.map(({ agent }) => [agent.id, agent]))
    const next = keepSnapshot(snapshot, { digest, agents, mains })
    if (next === snapshot) return
    snapshot = next
    for (const listener of [...listeners]) listener()
  }

  function buildSoon(): void {
    // Nobody sees it, and building it may ask the service.
    if (!isPageSeen()) return
    cancelBuild ??= clock.after(gatherMs, build)
  }

  function follow(): () => void {
    const stops = [
      followRows(data.roster, buildSoon),
      followRows(data.conversations, buildSoon),
      subagents.subscribe(buildSoon),
      minuteClock.subscribe(buildSoon),
      relevance.subscribe(buildSoon),
      onAttentionChange(buildSoon),
      // The person did this, and expects to see it.
      dismissed.subscribe(build),
    ]
    buildSoon()
    return () => {
      for (const stop of stops) stop()
      cancelBuild?.()
      cancelBuild = null
    }
  }

  return {
    getSnapshot: () => snapshot,
    subscribe(listener) {
      const entry = () => listener()
      listeners.add(entry)
      stopFollowing ??= follow()
      return () => {
        listeners.delete(entry)
        if (listeners.size > 0) return
        stopFollowing?.()
        stopFollowing = null
      }
    },
  }
}
