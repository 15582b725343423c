import { mainConversation } from '#shared/keys.ts'
import type { ConversationRow, RosterRow } from '#ui/state/cache/rows.ts'
import type { ConversationRecord } from '#ui/state/conversation/types.ts'
import {
  attentionBuckets,
  type AttentionBucket,
  type AttentionContext,
  type AttentionItem,
  classifyAgentAttention,
  timeOf,
  windowHours,
} from './attention.ts'

/** All agents, sorted by how much they need the person. */
export interface AttentionDigest {
  readonly generatedAt: string
  readonly windowHours: number
  readonly items: readonly AttentionItem[]
  readonly counts: Readonly<Record<AttentionBucket, number>>
}

export type MainConversations = ReadonlyMap<string, ConversationRecord>

export function mainConversationsOf(rows: readonly ConversationRow[]): MainConversations {
  const mains = new Map<string, ConversationRecord>()
  for (const { agentId, value } of rows) if (value.conversation_id === mainConversation) mains.set(agentId, value)
  return mains
}

export interface DigestSources extends AttentionContext {
  readonly roster: readonly RosterRow[]
  readonly mains: MainConversations
  /** How many helpers work for each agent. */
  readonly running: (agentId: string) => number
}

const names = new Intl.Collator()

function compareItems(a: AttentionItem, b: AttentionItem): number {
  const byBucket = attentionBuckets.indexOf(a.bucket) - attentionBuckets.indexOf(b.bucket)
  if (byBucket !== 0) return byBucket
  const [timeA, timeB] = [timeOf(a.at) ?? -Infinity, timeOf(b.at) ?? -Infinity]
  return timeA === timeB ? names.compare(a.name, b.name) : timeB > timeA ? 1 : -1
}

export function buildAttentionDigest({ roster, mains, running, ...context }: DigestSources): AttentionDigest {
  const items = roster
    .map(({ agent, activity }) =>
      classifyAgentAttention(agent, mains.get(agent.id), activity, running(agent.id), context),
    )
    .toSorted(compareItems)
  const counts = { needs_you: 0, working: 0, done: 0, quiet: 0 }
  for (const { bucket } of items) counts[bucket]++
  return { generatedAt: new Date(context.now).toISOString(), windowHours, items, counts }
}

/** Changes when an agent moves to another bucket, or has something new to say: then the briefing is out of date. */
export function attentionDigestKey({ items }: AttentionDigest): string {
  const told = items
    .filter(({ bucket }) => bucket !== 'quiet')
    .toSorted((a, b) => (a.agentId < b.agentId ? -1 : 1))
    .map(({ agentId, bucket, at, failed = false, attention = null }) =>
      bucket === 'working' ? [agentId, bucket] : [agentId, bucket, at, failed, attention],
    )
  return JSON.stringify(told)
}

export interface RelevanceCandidate {
  readonly agentId: string
  readonly at: string
}

/** Those that need the person only because they replied. */
export function relevanceCandidates({ items }: AttentionDigest): RelevanceCandidate[] {
  return items.flatMap(({ agentId, at, bucket, attention }) =>
    bucket === 'needs_you' && at !== null && !attention ? [{ agentId, at }] : [],
  )
}
