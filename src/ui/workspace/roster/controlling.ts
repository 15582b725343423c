import type { ToolActivityPart } from '#shared/records/message-part.ts'
import type { ConversationRow } from '#ui/state/cache/rows.ts'

/** How the service labels the tool calls that move a mouse and press keys. */
export const computerUseToolLabels: ReadonlySet<string> = new Set(['Use browser', 'Use desktop', 'Use computer'])

const freshForMs = 45_000

type CachedConversation = Pick<ConversationRow, 'id' | 'agentId' | 'observedAt' | 'value'>

/** Only what was seen since the page started, and lately, can still be going on. */
const isFresh = (observedAt: number, startedAt: number, now: number): boolean =>
  observedAt >= startedAt && observedAt <= now && now - observedAt <= freshForMs

function isControllingComputer({ messages, active_run_ids: activeRuns = [] }: ConversationRow['value']): boolean {
  const latest = new Map<string, ToolActivityPart>()
  for (const { run_id: runId, parts = [] } of messages) {
    if (runId === undefined || !activeRuns.includes(runId)) continue
    for (const part of parts) {
      if (part.type === 'tool_activity') latest.set(JSON.stringify([runId, part.tool_call_id]), part)
    }
  }
  return latest.values().some(({ status, label }) => status === 'running' && computerUseToolLabels.has(label))
}

/** `followedAt`: when each conversation was last followed live. A long step brings nothing new to store meanwhile. */
export function agentsControllingComputer(
  conversations: readonly CachedConversation[],
  startedAt: number,
  now: number,
  followedAt: ReadonlyMap<string, number>,
): string[] {
  const controlling = conversations.filter(({ id, observedAt, value }) => {
    const seenAt = Math.max(observedAt, followedAt.get(id) ?? 0)
    return isFresh(seenAt, startedAt, now) && value.has_active_run && isControllingComputer(value)
  })
  return [...new Set(controlling.map((row) => row.agentId))]
}
