import { createParser } from 'eventsource-parser'
import type { DesktopBridge } from '#bridge/operations.ts'
import { isObject } from '#shared/checks.ts'
import { parseJson } from '#shared/readers.ts'
import { attentionDigestKey, type AttentionDigest } from './digest.ts'
import { heuristicInboxSummary } from './digest-wording.ts'

export interface InboxSummary {
  readonly text: string
  readonly source: 'model' | 'heuristic'
}

export interface InboxSummarizer {
  /** What is known now. */
  peek(digest: AttentionDigest): InboxSummary
  summarize(digest: AttentionDigest): Promise<InboxSummary>
  subscribe(listener: () => void): () => void
  /** The summary to show. It may ask the model, and stays the same object until there is a better text. */
  watch(digest: AttentionDigest): InboxSummary
}

const summaryModel = 'gpt-5-mini'
const maxAgents = 16
const maxMessageLength = 500
const maxSummaryLength = 400
const maxKept = 32
const retryPauseMs = 300_000

const instructions =
  'You write the top line of a person’s agent inbox. In one or two short sentences, say which agents need the person and why, then what is still working. Put failures, approvals and questions first and plain replies after. Call agents by name. Be concrete about what each one needs, using its last message. Do not count agents: the counts are already on screen. No greetings, no filler, no lists, no markdown and no times of day. Stay under 45 words.'

function clip(text: string, limit: number): string {
  const trimmed = text.trim()
  return trimmed.length <= limit ? trimmed : `${trimmed.slice(0, limit - 1).trimEnd()}…`
}

export function buildInboxSummaryRequest({ items, counts }: AttentionDigest): object {
  const agents = items
    .filter(({ bucket }) => bucket !== 'quiet')
    .slice(0, maxAgents)
    .map(({ name, bucket, reasons, snippet }) => ({
      name,
      state: bucket,
      reasons,
      ...(snippet && bucket !== 'working' && { last_message: clip(snippet, maxMessageLength) }),
    }))
  const text = JSON.stringify({ counts, agents })
  return {
    model: summaryModel,
    stream: true,
    store: false,
    instructions,
    input: [{ role: 'user', content: [{ type: 'input_text', text }] }],
  }
}

/** The model writes marks now and then, whatever it is told, and the briefing is plain text. */
const withoutMarks = (text: string): string =>
  text
    .replace(/\[([^\]]+)\]\([^)]*\)/g, '$1')
    .replace(/(\*\*|__|`)(.+?)\1/g, '$2')
    .replace(/(?<![\p{L}\d*])\*([^*\n]+)\*/gu, '$1')
    .replace(/^\s*(?:#{1,6}|[-*+>])\s+/gm, '')

function completedText(response: unknown): string {
  const output = isObject(response) && Array.isArray(response.output) ? (response.output as unknown[]) : []
  return output
    .flatMap((entry) => (isObject(entry) && Array.isArray(entry.content) ? (entry.content as unknown[]) : []))
    .map((part) => (isObject(part) && part.type === 'output_text' && typeof part.text === 'string' ? part.text : ''))
    .join('')
}

const failureEvents: ReadonlySet<unknown> = new Set(['error', 'response.failed', 'response.incomplete'])

/** The text of a streamed answer that has arrived whole; null when the model did not finish. */
export function readInboxSummaryStream(stream: string): string | null {
  let running = ''
  let completed: string | null = null
  let hasFailed = false
  const parser = createParser({
    onEvent({ event, data }) {
      const value = parseJson(data)
      if (!isObject(value)) return
      const type = value.type ?? event
      if (failureEvents.has(type)) hasFailed = true
      else if (type === 'response.completed') completed = completedText(value.response)
      else if (type === 'response.output_text.delta' && typeof value.delta === 'string') running += value.delta
    },
  })
  parser.feed(stream)
  // The last event may end with the stream instead of with an empty line.
  parser.feed('\n\n')
  if (hasFailed || completed === null) return null
  return clip(withoutMarks(completed || running), maxSummaryLength) || null
}

/** Moves the key to the newest place and forgets the oldest. */
function keep<T>(map: Map<string, T>, key: string, value: T): void {
  map.delete(key)
  map.set(key, value)
  if (map.size > maxKept) map.delete(map.keys().next().value!)
}

const isWorthSending = ({ counts }: AttentionDigest) => counts.needs_you + counts.working + counts.done > 0

export function createInboxSummarizer({
  organizationId,
  request,
  now = Date.now,
}: {
  readonly organizationId: string
  readonly request: DesktopBridge['request']
  readonly now?: () => number
}): InboxSummarizer {
  const texts = new Map<string, string>()
  const watched = new Map<string, InboxSummary>()
  const failures = new Map<string, number>()
  const running = new Map<string, Promise<InboxSummary>>()
  const readings = new WeakMap<AttentionDigest, { readonly key: string; readonly plain: string }>()
  const listeners = new Set<() => void>()

  /** Whoever shows the briefing asks at every render, and many agents make both slow. */
  const read = (digest: AttentionDigest) =>
    readings.getOrInsertComputed(digest, () => ({
      key: attentionDigestKey(digest),
      plain: heuristicInboxSummary(digest),
    }))

  function peek(digest: AttentionDigest): InboxSummary {
    const { key, plain } = read(digest)
    const text = texts.get(key)
    return text === undefined ? { text: plain, source: 'heuristic' } : { text, source: 'model' }
  }

  async function ask(digest: AttentionDigest): Promise<InboxSummary> {
    const { key } = read(digest)
    const path = `/api/v1/organizations/${encodeURIComponent(organizationId)}/local_agent/responses`
    const body = JSON.stringify(buildInboxSummaryRequest(digest))
    const answer = await request({ method: 'POST', path, body }).catch(() => null)
    const isOk = answer !== null && answer.status >= 200 && answer.status < 300
    const text = isOk ? readInboxSummaryStream(new TextDecoder().decode(answer.body)) : null
    if (text === null) {
      keep(failures, key, now())
      return peek(digest)
    }
    failures.delete(key)
    keep(texts, key, text)
    for (const listener of [...listeners]) listener()
    return { text, source: 'model' }
  }

  function summarize(digest: AttentionDigest): Promise<InboxSummary> {
    const { key } = read(digest)
    if (!isWorthSending(digest) || texts.has(key)) return Promise.resolve(peek(digest))
    const known = running.get(key)
    if (known) return known
    const attempt = ask(digest).finally(() => running.delete(key))
    running.set(key, attempt)
    return attempt
  }

  return {
    peek,
    summarize,
    subscribe(listener) {
      const entry = () => listener()
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
    watch(digest) {
      const { key } = read(digest)
      const latest = peek(digest)
      const known = watched.get(key)
      // Under the same key an agent may have got another name, or be the first one.
      const summary = known?.text === latest.text && known.source === latest.source ? known : latest
      if (summary !== known) keep(watched, key, summary)
      const failedAt = failures.get(key)
      const mayAsk = failedAt === undefined || now() - failedAt >= retryPauseMs
      if (summary.source === 'heuristic' && mayAsk) void summarize(digest)
      return summary
    },
  }
}
