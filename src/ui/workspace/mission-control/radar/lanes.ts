import { isBlank } from '#shared/checks.ts'
import type { ConversationRecord } from '#ui/state/conversation/types.ts'
import { type AttentionItem, attentionReasonTexts, timeOf } from '../attention.ts'
import type { AttentionDigest, MainConversations } from '../digest.ts'

export interface RadarEvent {
  readonly id: string
  readonly kind: 'user' | 'reply' | 'attention' | 'failure'
  readonly at: string
  /** From 0, where the window begins, to 1, which is now. */
  readonly position: number
  readonly label: string
  /** As it was written; `cleanSnippet` shortens it for whoever shows it. */
  readonly text?: string
  /** It happened before the window. */
  readonly earlier?: true
}

/** A run that still goes on. */
export interface RadarSpan {
  readonly start: number
  readonly subagents: number
}

export interface RadarLane {
  readonly agentId: string
  readonly name: string
  readonly item: AttentionItem
  /** The oldest first. */
  readonly events: readonly RadarEvent[]
  readonly span: RadarSpan | null
}

const maxEvents = 40
const maxSnippetLength = 160
/** Of a run whose beginning nobody knows. */
const unknownStart = 0.97

export function cleanSnippet(text: string): string {
  const plain = text
    .replaceAll(/```[\s\S]*?```/g, ' ')
    .replaceAll(/[*_`#>]+/g, '')
    .replaceAll(/\s+/g, ' ')
    .trim()
  return plain.length > maxSnippetLength ? `${plain.slice(0, maxSnippetLength - 1).trimEnd()}…` : plain
}

interface Window {
  readonly start: number
  readonly length: number
}

const positionOf = ({ start, length }: Window, time: number) => Math.min(1, Math.max(0, (time - start) / length))

function messageEvents(main: ConversationRecord | undefined, window: Window): RadarEvent[] {
  return (main?.messages ?? []).flatMap(({ id, role, text, created_at: at }) => {
    const time = timeOf(at)
    if ((role !== 'user' && role !== 'assistant') || isBlank(text) || !at || time === null) return []
    // The digest is as old as the minute, so what came since stands at its end.
    if (time < window.start) return []
    const kind = role === 'user' ? 'user' : 'reply'
    const label = kind === 'user' ? 'You wrote' : 'Replied'
    return [{ id, kind, at, position: positionOf(window, time), label, text }]
  })
}

const askingReasons: readonly (string | undefined)[] = [attentionReasonTexts.question, attentionReasonTexts.approval]
const plainReasons: readonly (string | undefined)[] = [attentionReasonTexts.updates, attentionReasonTexts.reply]

function attentionLabel({ reasons: [first], failed }: AttentionItem): string {
  if (first && askingReasons.includes(first)) return first
  if (failed) return first ?? 'Failed'
  return first && plainReasons.includes(first) ? first : 'Unread reply'
}

/** What made the agent need the person takes the place of the reply that said so. */
function withTrigger(events: readonly RadarEvent[], item: AttentionItem, window: Window, now: string): RadarEvent[] {
  const mark = { kind: item.failed ? 'failure' : 'attention', label: attentionLabel(item) } as const
  const reply = events.findLastIndex(({ kind, at }) => kind === 'reply' && at === item.at)
  if (reply >= 0) return events.with(reply, { ...events[reply]!, ...mark })
  const at = item.at ?? now
  const time = timeOf(at)
  const trigger: RadarEvent = {
    id: `${item.agentId}:trigger`,
    ...mark,
    at,
    position: time === null ? 0 : positionOf(window, time),
    ...(item.snippet && !item.failed && { text: item.snippet }),
    ...((time === null || time < window.start) && { earlier: true }),
  }
  return [...events, trigger]
}

function withLatestReply(events: readonly RadarEvent[], { agentId, at }: AttentionItem, window: Window): RadarEvent[] {
  const time = timeOf(at)
  const isKnown = events.some((event) => event.kind === 'reply' && event.at === at)
  if (at === null || time === null || time < window.start || isKnown) return [...events]
  const position = positionOf(window, time)
  return [...events, { id: `${agentId}:latest-reply`, kind: 'reply', at, position, label: 'Replied' }]
}

const isMark = ({ kind }: RadarEvent) => kind === 'attention' || kind === 'failure'
const inOrder = (events: readonly RadarEvent[]) => events.toSorted((a, b) => a.position - b.position)

/** The newest events, and whatever the person is needed for. */
function newest(events: readonly RadarEvent[]): RadarEvent[] {
  const sorted = inOrder(events)
  if (sorted.length <= maxEvents) return sorted
  const marks = sorted.filter(isMark)
  const others = sorted.filter((event) => !isMark(event))
  return inOrder([...marks, ...others.slice(others.length - Math.max(0, maxEvents - marks.length))])
}

function spanOf(main: ConversationRecord | undefined, item: AttentionItem, window: Window): RadarSpan | null {
  if (!main?.has_active_run && item.runningSubagents === 0) return null
  const asked = main?.messages.findLast(({ role, text }) => role === 'user' && !isBlank(text))
  const time = timeOf(asked?.created_at)
  return { start: time === null ? unknownStart : positionOf(window, time), subagents: item.runningSubagents }
}

/** What happened to each agent that is not quiet. */
export function buildRadarLanes(digest: AttentionDigest, mains: MainConversations): RadarLane[] {
  const length = digest.windowHours * 3_600_000
  const window = { start: Date.parse(digest.generatedAt) - length, length }
  return digest.items.flatMap((item) => {
    if (item.bucket === 'quiet') return []
    const main = mains.get(item.agentId)
    let events = messageEvents(main, window)
    if (item.bucket === 'needs_you') events = withTrigger(events, item, window, digest.generatedAt)
    if (item.bucket === 'done') events = withLatestReply(events, item, window)
    const span = spanOf(main, item, window)
    if (events.length === 0 && !span) return []
    return [{ agentId: item.agentId, name: item.name, item, events: newest(events), span }]
  })
}
