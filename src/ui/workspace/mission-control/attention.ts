import { isBlank } from '#shared/checks.ts'
import type { AgentAttention, AgentSummary } from '#ui/state/api/records.ts'
import type { ActivityRow } from '#ui/state/cache/rows.ts'
import type { ConversationRecord } from '#ui/state/conversation/types.ts'

/** Whether an agent needs the person, and why. Everything here follows from what is cached. */

/** In the order in which they matter. */
export const attentionBuckets = ['needs_you', 'working', 'done', 'quiet'] as const
export type AttentionBucket = (typeof attentionBuckets)[number]

export const bucketLabels: Readonly<Record<AttentionBucket, string>> = {
  needs_you: 'Needs you',
  working: 'Working',
  done: 'Done',
  quiet: 'Quiet',
}

export interface AttentionItem {
  readonly agentId: string
  readonly name: string
  readonly unread: boolean
  readonly runningSubagents: number
  readonly snippet?: string
  readonly bucket: AttentionBucket
  /** The first one is the headline. */
  readonly reasons: readonly string[]
  /** Orders the items, and says what of the agent was put aside. */
  readonly at: string | null
  /** What the agent waits for, whichever bucket it is in. */
  readonly attention?: AgentAttention
  readonly failed?: true
  /** The service judged that the reply needs no answer. */
  readonly filtered?: true
}

/** What the person put aside. Anything newer, or of another kind, brings the agent back. */
export interface Dismissal {
  readonly at: string
  readonly attention: AgentAttention | null
}

export interface Verdict {
  readonly at: string
  readonly needsYou: boolean
}

export interface AttentionContext {
  readonly now: number
  readonly dismissed?: Readonly<Record<string, Dismissal>> | undefined
  readonly relevance?: ReadonlyMap<string, Verdict> | undefined
}

export const attentionReasonTexts = {
  setup_failed: 'Setup failed',
  run_failed: 'Last run failed',
  question: 'Asked you a question',
  approval: 'Wants your approval',
  updates: 'New updates',
  reply: 'Replied',
  working: 'Working now',
  paused: 'Paused',
  archived: 'Archived',
  draft: 'Draft',
  settingUp: 'Setting up',
  nothingNew: 'Nothing new today',
  noAction: 'No action needed',
} as const

export const windowHours = 24

const hour = 3_600_000
const snippetLength = 1200

export function timeOf(time: string | null | undefined): number | null {
  const value = time ? Date.parse(time) : Number.NaN
  return Number.isNaN(value) ? null : value
}

export function formatAttentionAge(now: number, time: string | null | undefined): string | null {
  const from = timeOf(time)
  if (from === null) return null
  const minutes = Math.max(0, Math.floor((now - from) / 60_000))
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes}m ago`
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`
}

function isSameInstant(a: string | null, b: string | null): boolean {
  const time = timeOf(a)
  return time !== null && time === timeOf(b)
}

function isInWindow(now: number, time: string | null): boolean {
  const value = timeOf(time)
  return value !== null && value >= now - windowHours * hour
}

export function clipAttentionSnippet(text: string): string {
  const trimmed = text.trim()
  if (trimmed.length <= snippetLength) return trimmed
  const start = trimmed.slice(0, snippetLength)
  const lastBlank = start.lastIndexOf(' ')
  return `${start.slice(0, lastBlank > snippetLength * 0.8 ? lastBlank : snippetLength).trimEnd()}…`
}

const inactiveReasons: Readonly<Record<string, string>> = {
  paused: attentionReasonTexts.paused,
  archived: attentionReasonTexts.archived,
}

const isFailure = (attention: AgentAttention | null) => attention === 'setup_failed' || attention === 'run_failed'

export function classifyAgentAttention(
  agent: AgentSummary,
  main: ConversationRecord | undefined,
  activity: ActivityRow | undefined,
  runningSubagents: number,
  { now, dismissed, relevance }: AttentionContext,
): AttentionItem {
  const attention = agent.attention && agent.attention in attentionReasonTexts ? agent.attention : null
  const updatedAt = agent.updated_at ?? null
  const isSpoken = ({ text }: { text: string }) => !isBlank(text)
  const lastReply = main?.messages.findLast((message) => message.role === 'assistant' && isSpoken(message))
  const repliedAt = agent.last_reply_at ?? lastReply?.created_at ?? null
  const hasUnreadReply = Boolean(activity?.latestMessageId) && activity?.latestMessageId !== activity?.readMessageId
  const unread = hasUnreadReply || agent.has_unread_updates === true
  const isRunning = main?.has_active_run === true
  const source =
    attention === 'setup_failed' ? agent.provisioning?.error : (lastReply?.text ?? agent.preview?.text ?? undefined)

  const item = {
    agentId: agent.id,
    name: agent.name,
    unread,
    runningSubagents,
    ...(source && !isBlank(source) && { snippet: clipAttentionSnippet(source) }),
    ...(attention && { attention }),
  }
  if (agent.status !== 'active') {
    const reason = inactiveReasons[agent.status] ?? attentionReasonTexts.draft
    return { ...item, unread: false, bucket: 'quiet', reasons: [reason], at: updatedAt }
  }

  const working: string[] = []
  if (isRunning) working.push(attentionReasonTexts.working)
  if (runningSubagents > 0)
    working.push(runningSubagents === 1 ? '1 subagent running' : `${runningSubagents} subagents running`)
  const needs: string[] = []
  if (attention) needs.push(attentionReasonTexts[attention])
  if (hasUnreadReply) needs.push(`Replied ${formatAttentionAge(now, repliedAt) ?? 'recently'}, unread`)
  else if (agent.has_unread_updates) needs.push(attentionReasonTexts.updates)

  const at = attention === 'setup_failed' ? updatedAt : (repliedAt ?? updatedAt)
  const dismissal = dismissed?.[agent.id]
  const isDismissed = dismissal !== undefined && dismissal.at === at && dismissal.attention === attention
  const verdict = relevance?.get(agent.id)
  const isFiltered =
    !attention && needs.length > 0 && verdict?.needsYou === false && isSameInstant(verdict.at, repliedAt)
  const failed = isFailure(attention) && { failed: true as const }

  if (needs.length > 0 && !isDismissed && !isFiltered)
    return { ...item, bucket: 'needs_you', reasons: [...needs, ...working], at, ...failed }

  const lastMessageAt =
    main?.messages.findLast((message) => (message.role === 'assistant' || message.role === 'user') && isSpoken(message))
      ?.created_at ?? null
  if (working.length > 0) {
    const isSettled = isDismissed || isFiltered
    return {
      ...item,
      unread: unread && !isSettled,
      bucket: 'working',
      reasons: working,
      at: lastMessageAt ?? updatedAt,
    }
  }
  if (failed && attention)
    return { ...item, unread: false, bucket: 'quiet', reasons: [attentionReasonTexts[attention]], at, ...failed }
  if (agent.provisioning?.status === 'provisioning')
    return { ...item, bucket: 'quiet', reasons: [attentionReasonTexts.settingUp], at: updatedAt }
  if (isInWindow(now, repliedAt)) {
    const reason = isFiltered ? attentionReasonTexts.noAction : `Finished ${formatAttentionAge(now, repliedAt)}`
    const filtered = isFiltered && { filtered: true as const }
    return { ...item, unread: false, bucket: 'done', reasons: [reason], at: repliedAt, ...filtered }
  }
  const activeAt = lastMessageAt ?? repliedAt
  const age = formatAttentionAge(now, activeAt)
  const reason = age ? `Last active ${age}` : attentionReasonTexts.nothingNew
  return { ...item, unread: false, bucket: 'quiet', reasons: [reason], at: activeAt }
}
