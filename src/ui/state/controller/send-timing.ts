import { isBlank } from '#shared/checks.ts'
import { type Clock, systemClock } from '#shared/clock.ts'
import { isTerminalStatus } from '../conversation/runs.ts'
import type { ConversationClient, PresentedMessage } from '../conversation/types.ts'
import { type DeliveryReceipt, isRunReceipt, type RunReceipt } from '../delivery/types.ts'

export type SendOutcome =
  | 'reply'
  | 'reply_already_visible'
  | 'completed_without_reply'
  | 'failed'
  | 'cancelled'
  | 'unknown'
  | 'control'
  | 'reply_timeout'
  | 'view_closed'
  | 'send_failed'

/** How long each stage of a message took, in whole milliseconds from the start of the send. */
export interface SendTimingReport {
  readonly agent_id: string
  readonly retry: boolean
  readonly attachment_count: number
  dispatch_ms?: number
  connection_at_dispatch?: string
  first_wait_ms?: number
  rails_custody_ms?: number
  run_id?: string
  receipt_ms?: number
  execution_run_id?: string
  first_reply_ms?: number
  outcome?: SendOutcome
  total_ms?: number
}

export interface SendTiming {
  /** The message is stored here, and its delivery begins. */
  dispatch(): void
  /** The service holds the message. */
  waiting(receipt?: RunReceipt): void
  received(receipt: DeliveryReceipt): void
  finish(outcome: SendOutcome): void
}

export interface SendTimingOptions {
  readonly client: ConversationClient
  readonly signal: AbortSignal
  /** By the clock of `performance.now()`. */
  readonly startedAt: number
  readonly agentId: string
  readonly retry: boolean
  readonly attachmentCount: number
  readonly report: (report: SendTimingReport) => void
  readonly clock?: Clock
}

/** Null while nobody measures. */
export type TrackSendTiming = (options: Omit<SendTimingOptions, 'report'>) => SendTiming | null

const replyLimitMs = 300_000
/** The clocks of the service and of this computer may differ by so much. */
const clockSlackMs = 60_000
const maxRecordedRuns = 32

const isReply = ({ role, text }: PresentedMessage): boolean => role === 'assistant' && !isBlank(text)

/** Follows one message until its reply is visible, and reports once. */
export function trackSendTiming(options: SendTimingOptions): SendTiming {
  const { client, signal, startedAt, agentId, retry, attachmentCount, report, clock = systemClock } = options
  const timing: SendTimingReport = { agent_id: agentId, retry, attachment_count: attachmentCount }
  const cutOff = Date.now() - clockSlackMs
  const visibleBefore = new Set<string>()
  const looked = new WeakSet<PresentedMessage>()
  const firstReplies = new Map<string, number>()
  let receiptStatus: string | null = null
  let isFinished = false

  const elapsed = (): number => Math.round(performance.now() - startedAt)

  for (const message of client.getSnapshot().messages) {
    looked.add(message)
    if (message.run_id !== undefined && isReply(message)) visibleBefore.add(message.run_id)
  }

  /** The run that answers: the service may carry a message out in another run than the one it was taken by. */
  function executionRun(): string | undefined {
    const { run_id: runId } = timing
    if (runId === undefined) return undefined
    const asked = client.getSnapshot().messages.findLast(({ role, run_id }) => role === 'user' && run_id === runId)
    const execution = asked?.execution_run_id ?? runId
    if (execution !== runId) timing.execution_run_id = execution
    return execution
  }

  function recordReplies(execution: string | undefined): void {
    for (const message of client.getSnapshot().messages) {
      if (looked.has(message)) continue
      looked.add(message)
      const { run_id: runId, created_at: createdAt } = message
      if (runId === undefined || !isReply(message) || firstReplies.has(runId) || visibleBefore.has(runId)) continue
      const isRecent = !createdAt || Date.parse(createdAt) >= cutOff
      const hasRoom = firstReplies.size < maxRecordedRuns
      if (runId === execution || (isRecent && hasRoom)) firstReplies.set(runId, elapsed())
    }
  }

  function check(): void {
    const execution = executionRun()
    recordReplies(execution)
    if (receiptStatus === null || execution === undefined) return
    const status = client.runResult(execution)?.status ?? (execution === timing.run_id ? receiptStatus : undefined)
    if (status === 'failed' || status === 'cancelled' || status === 'unknown') return finish(status)
    if (visibleBefore.has(execution)) return finish('reply_already_visible')
    const firstReply = firstReplies.get(execution)
    if (firstReply !== undefined) {
      timing.first_reply_ms = firstReply
      return finish('reply')
    }
    const hasReply = (): boolean =>
      client.getCanonicalMessages().some((message) => message.run_id === execution && isReply(message))
    if (isTerminalStatus(status) && !hasReply()) finish('completed_without_reply')
  }

  function finish(outcome: SendOutcome): void {
    if (isFinished) return
    isFinished = true
    stopFollowing()
    stopTimer()
    signal.removeEventListener('abort', close)
    try {
      report({ ...timing, outcome, total_ms: elapsed() })
    } catch {
      // Measuring never disturbs what it measures.
    }
  }

  const close = (): void => finish('view_closed')
  const stopFollowing = client.subscribe(check)
  const stopTimer = clock.after(replyLimitMs, () => finish('reply_timeout'))
  signal.addEventListener('abort', close, { once: true })
  if (signal.aborted) close()

  return {
    dispatch() {
      timing.dispatch_ms = elapsed()
      timing.connection_at_dispatch = client.getSnapshot().connection
    },
    waiting(receipt) {
      timing.first_wait_ms ??= elapsed()
      if (!receipt) return
      timing.rails_custody_ms ??= elapsed()
      timing.run_id = receipt.run_id
    },
    received(receipt) {
      timing.receipt_ms = elapsed()
      if (!isRunReceipt(receipt)) return finish('control')
      timing.run_id = receipt.run_id
      receiptStatus = receipt.status
      if (!isFinished) check()
    },
    finish,
  }
}
