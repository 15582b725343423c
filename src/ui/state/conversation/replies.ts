import type { ConversationMessage } from '#shared/records/message.ts'
import { isPlainText } from './messages.ts'
import type { RowIds } from './row-ids.ts'
import type { Runs } from './runs.ts'
import type { AgentEventOf, PresentedMessage } from './types.ts'

/** An answer as it streams, until the service's own message of it is there. */
export interface StreamedReply {
  readonly runId: string
  readonly id: string
  readonly messageId: string | null
  readonly text: string
  /** The messages that were there when it began. */
  readonly baseline: ReadonlySet<string>
}

type Messages = readonly ConversationMessage[]

export interface Replies {
  all(): Iterable<StreamedReply>
  of(runId: string): StreamedReply | undefined
  /** Null when the delta adds nothing. */
  extend(delta: AgentEventOf<'delta'>, messages: Messages): StreamedReply | null
  /** Takes up an answer that was under way when `page` was read. */
  recover(runId: string, text: string, messages: Messages, page: Messages): StreamedReply | null
  /** Finds messages that go on where the streamed text stands. */
  bind(messages: Messages): void
  /** Ends the replies whose messages are there; these take over their rows. */
  reconcile(messages: Messages): void
}

const idsOf = (messages: Messages): ReadonlySet<string> => new Set(messages.map(({ id }) => id))

export function createReplies(ids: RowIds, runs: Runs): Replies {
  /** By run; a reply that the next one overtook waits under a key of its own for its message. */
  const replies = new Map<string, StreamedReply>()
  const sequences = new Map<string, number>()
  let grouped: { messages: Messages; version: number; groups: Map<string | undefined, ConversationMessage[]> } | null =
    null

  /** The agent's messages of a run, or those of no known run. */
  const answersOf = (messages: Messages, runId: string | undefined): Messages => {
    const version = ids.runVersion()
    if (grouped?.messages !== messages || grouped.version !== version) {
      const answers = messages.filter(({ role }) => role === 'assistant')
      grouped = { messages, version, groups: Map.groupBy(answers, ids.runOf) }
    }
    return grouped.groups.get(runId) ?? []
  }

  const isWholeText = (message: ConversationMessage, { text }: StreamedReply): boolean =>
    message.text === text && ids.given(message.id) === undefined && isPlainText(message)

  const findMessage = (reply: StreamedReply, messages: Messages): ConversationMessage | undefined => {
    const isUnknown = reply.messageId === null
    const isFinished = runs.isFinished(reply.runId)
    return (
      answersOf(messages, reply.runId).findLast(
        (message) =>
          message.id === reply.messageId ||
          (isUnknown && isFinished && !reply.baseline.has(message.id)) ||
          isWholeText(message, reply),
      ) ??
      (isUnknown
        ? answersOf(messages, undefined).findLast(
            (message) => isWholeText(message, reply) && !reply.baseline.has(message.id),
          )
        : undefined)
    )
  }

  const setAside = (reply: StreamedReply): void => {
    replies.delete(reply.runId)
    replies.set(JSON.stringify([reply.runId, reply.id]), reply)
  }

  return {
    all: () => replies.values(),
    of: (runId) => replies.get(runId),
    extend({ run_id: runId, seq, delta_text, text: whole, replace, message_id: messageId }, messages) {
      if (seq <= (sequences.get(runId) ?? -Infinity)) return null
      sequences.set(runId, seq)
      if (messageId) ids.recordRun(messageId, runId)
      const current = replies.get(runId)
      const isNext =
        current?.messageId && messageId && current.messageId !== messageId && !whole?.startsWith(current.text)
      if (isNext) setAside(current)
      const earlier = isNext ? undefined : current
      const text = whole ?? (replace ? delta_text : (earlier?.text ?? '') + delta_text)
      if (!earlier && text === '') return null
      // A late delta of a message that is already there must not open a second row.
      const message = answersOf(messages, runId).findLast((candidate) =>
        messageId
          ? candidate.id === messageId
          : !earlier &&
            isPlainText(candidate) &&
            (candidate.text === text || (whole !== undefined && candidate.text.startsWith(text))),
      )
      const reply: StreamedReply = {
        runId,
        id: earlier?.id ?? (message ? ids.rowOf(message.id) : `stream:${runId}:${seq}`),
        messageId: message?.id ?? messageId ?? earlier?.messageId ?? null,
        text,
        baseline: earlier?.baseline ?? idsOf(messages),
      }
      replies.set(runId, reply)
      return reply
    },
    recover(runId, text, messages, page) {
      const earlier = replies.get(runId)
      const answers = answersOf(messages, runId)
      // A message that came after the page was read is what was under way then.
      const isOver = answers.some(
        ({ id, text: full }) => full.startsWith(text) && !page.some((message) => message.id === id),
      )
      if (isOver || (!earlier && (text === '' || answers.some((message) => message.text === text)))) return null
      const reply: StreamedReply = {
        runId,
        id: earlier?.id ?? `stream:${runId}:recovered`,
        messageId: earlier?.messageId ?? null,
        text: earlier?.text.startsWith(text) ? earlier.text : text,
        baseline: idsOf(messages),
      }
      replies.set(runId, reply)
      return reply
    },
    bind(messages) {
      for (const [key, reply] of replies) {
        if (reply.text === '') continue
        const message = answersOf(messages, reply.runId).find(
          (candidate) =>
            !reply.baseline.has(candidate.id) &&
            ids.given(candidate.id) === undefined &&
            candidate.text.startsWith(reply.text) &&
            (reply.messageId === null || candidate.id === reply.messageId || isPlainText(candidate)),
        )
        if (message) replies.set(key, { ...reply, messageId: message.id })
      }
    },
    reconcile(messages) {
      for (const [key, reply] of replies) {
        const message = findMessage(reply, messages)
        if (!message) continue
        ids.give(message.id, reply.id)
        ids.recordRun(message.id, reply.runId)
        replies.delete(key)
      }
    },
  }
}

export function replyRow({ id, runId, text }: StreamedReply, runs: Runs, isRevealed: boolean): PresentedMessage {
  const startedAt = runs.startedAt(runId)
  return {
    id,
    run_id: runId,
    role: 'assistant',
    text,
    revealText: isRevealed,
    interrupted: runs.isInterrupted(runId),
    streaming: runs.isLive(runId),
    ...(startedAt !== undefined && { startedAt }),
  }
}
