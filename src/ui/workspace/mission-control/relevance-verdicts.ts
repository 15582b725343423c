import type { ApiClient } from '#ui/state/api/api-client.ts'
import { timeOf, type Verdict } from './attention.ts'
import type { RelevanceCandidate } from './digest.ts'

export type FeedbackAction = 'opened' | 'skipped'

type RelevanceAnswer = Awaited<ReturnType<ApiClient['missionControlRelevance']>>

export interface RelevanceApi {
  relevance(agentIds: readonly string[]): Promise<RelevanceAnswer>
  feedback(record: { agent_id: string; at: string; action: FeedbackAction }): Promise<unknown>
}

/** Whether a plain reply needs the person at all, as the service judges it. */
export interface RelevanceVerdicts {
  subscribe(listener: () => void): () => void
  /** What is known of these replies. It may ask, and gives the same map while nothing changed. */
  watch(candidates: readonly RelevanceCandidate[]): ReadonlyMap<string, Verdict>
  feedback(agentId: string, at: string, action: FeedbackAction): void
}

const maxKept = 200
const pauseMs = 300_000

const keyOf = (agentId: string, at: string) => `${agentId}@${timeOf(at)}`

export function createRelevanceVerdicts(api: RelevanceApi, now: () => number = Date.now): RelevanceVerdicts {
  const verdicts = new Map<string, Verdict>()
  const askedAt = new Map<string, number>()
  const listeners = new Set<() => void>()
  let published: ReadonlyMap<string, Verdict> = new Map()
  let signature = ''
  let isAsking = false
  let disabledAt = -Infinity

  const isDisabled = () => now() - disabledAt < pauseMs

  function forgetOldest(): void {
    for (const [key, time] of askedAt) if (now() - time >= pauseMs) askedAt.delete(key)
    for (const key of verdicts.keys()) {
      if (verdicts.size <= maxKept) return
      verdicts.delete(key)
    }
  }

  async function ask(due: readonly RelevanceCandidate[]): Promise<void> {
    isAsking = true
    for (const { agentId, at } of due) askedAt.set(keyOf(agentId, at), now())
    try {
      const answer = await api.relevance(due.map(({ agentId }) => agentId))
      if (!answer.enabled) {
        disabledAt = now()
        return
      }
      for (const { agent_id: agentId, at, needs_you: needsYou } of answer.verdicts)
        verdicts.set(keyOf(agentId, at), { at, needsYou })
      forgetOldest()
      if (answer.verdicts.length > 0) queueMicrotask(() => [...listeners].forEach((listener) => listener()))
    } catch {
      // Without a verdict, the reply counts as one that needs the person.
    } finally {
      isAsking = false
    }
  }

  return {
    subscribe(listener) {
      const entry = () => listener()
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
    watch(candidates) {
      const known = candidates.flatMap(({ agentId, at }) => {
        const verdict = verdicts.get(keyOf(agentId, at))
        return verdict ? [[agentId, verdict] as const] : []
      })
      const nextSignature = known.map(([id, { at, needsYou }]) => `${keyOf(id, at)}:${needsYou}`).join(',')
      if (nextSignature !== signature) {
        signature = nextSignature
        published = new Map(known)
      }
      const due = candidates.filter(({ agentId, at }) => {
        const key = keyOf(agentId, at)
        return !verdicts.has(key) && now() - (askedAt.get(key) ?? -Infinity) >= pauseMs
      })
      if (due.length > 0 && !isAsking && !isDisabled()) void ask(due)
      return published
    },
    feedback(agentId, at, action) {
      if (!isDisabled()) api.feedback({ agent_id: agentId, at, action }).catch(() => undefined)
    },
  }
}
