import type { ConversationRow } from '../cache/rows.ts'
import type { WorkspaceCache } from '../cache/types.ts'
import { followRows } from '../cache/follow-rows.ts'
import { conversationKey, mainConversation } from '#shared/keys.ts'
import { latestReply } from '../conversation/cached-record.ts'
import { nextActivityRecord, stoppedRunNotices } from './activity-record.ts'
import type { WorkspaceBridge } from './state.ts'
import type { ActivityRuntime } from './types.ts'

export interface ActivityTrackerOptions {
  readonly cache: WorkspaceCache
  readonly bridge: Pick<WorkspaceBridge, 'notifyAgent' | 'clearNotifications'>
  readonly userId: string
  readonly organizationId: string
  readonly runtime: ActivityRuntime
  isCurrent(): boolean
  visibleAgent(): string | null
  failed(error: unknown): void
}

export interface ActivityTracker {
  viewChanged(): void
  dispose(): Promise<void>
}

const maxTitle = 255
const maxBody = 1000

/** Knows which replies the person has seen, and tells of those that come while they look elsewhere. */
export function createActivityTracker(options: ActivityTrackerOptions): ActivityTracker {
  const { cache, bridge, userId, organizationId, runtime, isCurrent, visibleAgent, failed } = options
  const running = new Set<Promise<void>>()
  let isDisposed = false

  const isLive = (): boolean => !isDisposed && !cache.disposed && isCurrent()
  const isViewed = (agentId: string): boolean => runtime.isForeground() && visibleAgent() === agentId
  const isNotifying = (): boolean =>
    bridge.notifyAgent !== undefined && cache.preferences.get('desktop')?.notificationsEnabled === true

  /** False once the agent was forgotten: nothing may be written or shown of it then. */
  function guard(agentId: string): () => boolean {
    const generation = cache.viewGeneration(agentId)
    return () => isLive() && cache.viewGeneration(agentId) === generation
  }

  function run(work: () => Promise<void>): void {
    const task = (async () => {
      try {
        await work()
      } catch (error) {
        if (isLive()) failed(error)
      }
    })()
    running.add(task)
    void task.then(() => running.delete(task))
  }

  function titleOf(agentId: string): string {
    const name = cache.agents.get(agentId)?.value.name ?? cache.pages.get(agentId)?.value.selected_agent?.name
    return (name || 'Your agent').slice(0, maxTitle)
  }

  async function notify(agentId: string, messageId: string, body: string): Promise<boolean> {
    const notification = { userId, organizationId, agentId, messageId, title: titleOf(agentId) }
    return (await bridge.notifyAgent?.({ ...notification, body: body.slice(0, maxBody) })) ?? false
  }

  async function clearIfRead(agentId: string, messageId: string): Promise<void> {
    const record = cache.activity.get(agentId)
    if (record?.latestMessageId !== messageId || record.readMessageId !== messageId) return
    await bridge.clearNotifications({ userId, organizationId, agentId })
  }

  async function trackReply(entry: ConversationRow, initial: boolean): Promise<void> {
    const { agentId } = entry
    const isCurrentAgent = guard(agentId)
    const view = { initial, foreground: isViewed(agentId), notifications: isNotifying() }
    const step = nextActivityRecord(cache.activity.get(agentId), entry, view)
    if (step) await cache.saveActivity(step.value)
    const reply = latestReply(entry.value)
    if (!isCurrentAgent() || !reply) return
    if (isViewed(agentId) && cache.activity.get(agentId)?.readMessageId === reply.id) {
      return clearIfRead(agentId, reply.id)
    }
    const stored = cache.activity.get(agentId)
    const isUnread =
      stored?.latestMessageId === reply.id && stored.notifiedMessageId === reply.id && stored.readMessageId !== reply.id
    if (!step?.notify || !isUnread || !isNotifying()) return
    const wasShown = await notify(agentId, reply.id, reply.text)
    const record = cache.activity.get(agentId)
    if (wasShown && isCurrentAgent() && record?.notifiedMessageId === reply.id) {
      await cache.saveActivity({ ...record, deliveredMessageId: reply.id })
    }
  }

  async function trackNotices(entry: ConversationRow): Promise<void> {
    const { agentId } = entry
    const isCurrentAgent = guard(agentId)
    const record = cache.activity.get(agentId)
    const view = { foreground: isViewed(agentId), notifications: isNotifying() }
    const notices = record && stoppedRunNotices(record, entry, view)
    if (!notices) return
    await cache.saveActivity({ ...record, knownNoticeIds: notices.known })
    for (const { key, body } of notices.notify) {
      if (!isCurrentAgent() || !isNotifying()) return
      await notify(agentId, key, body)
    }
  }

  function track(entry: ConversationRow, initial: boolean): void {
    if (entry.value.conversation_id !== mainConversation || !isLive()) return
    run(async () => {
      await trackReply(entry, initial)
      if (isLive()) await trackNotices(entry)
    })
  }

  function markRead(): void {
    const agentId = visibleAgent()
    if (agentId === null || !isLive() || !isViewed(agentId)) return
    const entry = cache.conversations.get(conversationKey(agentId))
    const record = cache.activity.get(agentId)
    const reply = entry && latestReply(entry.value)
    if (reply && record && record.readMessageId !== reply.id) run(() => trackReply(entry, false))
  }

  const stops = [
    followRows(cache.conversations, (changes) => {
      for (const { type, value: entry } of changes) {
        if (type !== 'delete') track(entry, false)
        else if (entry.value.conversation_id === mainConversation && isLive()) {
          run(() => bridge.clearNotifications({ userId, organizationId, agentId: entry.agentId }))
        }
      }
    }),
    followRows(cache.preferences, () => {
      if (isLive() && !isNotifying()) run(() => bridge.clearNotifications({ userId, organizationId }))
    }),
  ]
  const stopFocus = runtime.onFocus(markRead)
  for (const entry of cache.conversations.toArray) track(entry, true)
  markRead()

  return {
    viewChanged: markRead,
    async dispose() {
      isDisposed = true
      stopFocus()
      for (const stop of stops) stop()
      await Promise.all(running)
    },
  }
}
