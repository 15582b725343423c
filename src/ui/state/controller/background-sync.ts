import { dequal } from 'dequal/lite'
import { conversationKey } from '#shared/keys.ts'
import type { ActivityMarker, AgentsPage, AgentSummary } from '../api/records.ts'
import type { AgentRow } from '../cache/rows.ts'
import { followRows } from '../cache/follow-rows.ts'
import type { RowChange, WorkspaceCache } from '../cache/types.ts'
import { latestReply } from '../conversation/cached-record.ts'
import { isAtWork } from './activity-record.ts'
import { createActivityTracker, type ActivityTrackerOptions } from './activity-tracker.ts'
import type { BackgroundSync } from './state.ts'

export interface BackgroundSyncOptions {
  readonly cache: WorkspaceCache
  every(callback: () => void, ms: number): () => void
  readMarkers(agentIds: readonly string[]): Promise<Readonly<Record<string, ActivityMarker>>>
  isCurrent(): boolean
  selectedAgent(): string | null
  /** The agent whose main conversation the person has in view. */
  visibleAgent(): string | null
  readonly activity: Pick<ActivityTrackerOptions, 'bridge' | 'userId' | 'organizationId' | 'runtime'>
  pageChanged(page: AgentsPage): void
  revoked(agentId: string): void
  failed(error: unknown): void
}

const pollMs = 30_000
/** Of the polls that succeed, every so many also reads the agents that have no marker. */
const fullPollInterval = 20
/** Of the polls that fail in a row, every so many reads all agents instead. */
const readAllInterval = 5

const hasNews = (before: AgentSummary, after: AgentSummary): boolean =>
  before.preview_received_at !== after.preview_received_at ||
  before.last_reply_at !== after.last_reply_at ||
  !dequal(before.preview, after.preview)

/** Keeps the cached agents and conversations as fresh as the service says they can be. */
export function startBackgroundSync(options: BackgroundSyncOptions): BackgroundSync {
  const { cache, readMarkers, isCurrent, selectedAgent, pageChanged, revoked, failed } = options
  const seen = new Map(cache.agents.toArray.map(({ id, value }) => [id, value]))
  /** The markers at which agents were read. A conversation that is too large for the cache keeps none there. */
  const readAt = new Map<string, ActivityMarker>()
  let markers: Readonly<Record<string, ActivityMarker>> | null = null
  let failures = 0
  let successes = 0
  let isStopped = false

  const isLive = (): boolean => !isStopped && !cache.disposed && isCurrent()
  const mainConversationOf = (agentId: string) => cache.conversations.get(conversationKey(agentId))
  const isWorking = (agentId: string): boolean => {
    const conversation = mainConversationOf(agentId)
    return conversation !== undefined && isAtWork(conversation.value)
  }
  /** It has said something that is announced when it is done, which its marker may not tell. */
  const owesNews = (agentId: string): boolean => {
    const conversation = mainConversationOf(agentId)
    const replyId = conversation && latestReply(conversation.value)?.id
    return isWorking(agentId) && replyId !== undefined && replyId !== cache.activity.get(agentId)?.latestMessageId
  }

  async function warm(agentIds: readonly string[], history: boolean): Promise<readonly string[]> {
    if (agentIds.length === 0 || !isLive()) return []
    try {
      return await cache.warm(agentIds, { history })
    } catch (error) {
      if (isLive()) failed(error)
      return []
    }
  }

  /** Its marker is kept at once: with many agents, the next poll comes long before the last of them has been read. */
  async function readConversation(id: string, found: Readonly<Record<string, ActivityMarker>>): Promise<void> {
    const [isRead] = await warm([id], true)
    if (!isRead || !Object.hasOwn(found, id)) return
    readAt.set(id, found[id])
    // An unsaved marker only makes the next start read the agent once more.
    await cache.saveHistoryMarker(id, found[id]).catch(() => undefined)
  }

  async function poll(): Promise<void> {
    const agentIds = cache.agents.toArray.map(({ id }) => id)
    if (agentIds.length === 0) return
    const answer = await readMarkers(agentIds).catch(() => null)
    if (!isLive()) return
    markers = answer
    if (!answer) {
      if (failures++ % readAllInterval === 0) await warm(agentIds, true)
      return
    }
    failures = 0
    const isFull = successes++ % fullPollInterval === 0
    const stale = agentIds.filter((id) =>
      Object.hasOwn(answer, id)
        ? !dequal(answer[id], readAt.get(id) ?? mainConversationOf(id)?.marker) || owesNews(id)
        : isFull || isWorking(id),
    )
    await Promise.all(stale.map((id) => readConversation(id, answer)))
  }

  function agentsChanged(changes: readonly RowChange<AgentRow>[]): void {
    if (!isLive()) return
    const toWarm: Record<'history' | 'page', string[]> = { history: [], page: [] }
    for (const { type, value: row } of changes) {
      const { id, value: agent } = row
      if (type === 'delete') {
        seen.delete(id)
        readAt.delete(id)
        revoked(id)
        continue
      }
      const before = seen.get(id)
      if (before && dequal(before, agent)) continue
      seen.set(id, agent)
      const isNews = before ? hasNews(before, agent) : !mainConversationOf(id)
      if (isNews && !(markers && Object.hasOwn(markers, id))) toWarm.history.push(id)
      else if (before || !cache.pages.has(id)) toWarm.page.push(id)
    }
    void warm(toWarm.history, true)
    void warm(toWarm.page, false)
  }

  function pagesChanged(): void {
    const agentId = isLive() ? selectedAgent() : null
    const page = agentId !== null && cache.pages.get(agentId)?.value
    if (page) pageChanged(page)
  }

  async function loadAgents(): Promise<void> {
    try {
      await cache.agents.preload()
      if (isLive()) await poll()
    } catch (error) {
      if (isLive() && cache.agents.size === 0) failed(error)
    }
  }

  const stops = [followRows(cache.pages, pagesChanged), followRows(cache.agents, agentsChanged)]
  void loadAgents()
  const tracker = createActivityTracker({
    ...options.activity,
    cache,
    isCurrent: isLive,
    visibleAgent: options.visibleAgent,
    failed,
  })
  const stopPolling = options.every(() => {
    if (isLive()) poll().catch(failed)
  }, pollMs)

  return {
    viewChanged: tracker.viewChanged,
    stop() {
      isStopped = true
      stopPolling()
      for (const stop of stops) stop()
      return tracker.dispose()
    },
  }
}
