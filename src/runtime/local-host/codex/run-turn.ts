import { filledText, object } from '#shared/readers.ts'
import { reportEvent } from '../native/turn-events.ts'
import { required } from '../refusal.ts'
import type { ReportedTool, TurnEnd, TurnReport } from '../turns/agent-runtime.ts'
import type { CodexConnection } from './connection.ts'
import { type CodexMessage, CodexRefusal } from './peer.ts'
import { createTurnEvents, turnEndOf } from './turn-events.ts'

const stopLimitMs = 10_000

export interface CodexTurn {
  readonly threadId: string
  /** For `turn/start`. */
  readonly params: object
  readonly report: TurnReport
  readonly signal: AbortSignal
  /** It runs, and Codex keeps it from now on. */
  onBegin?(nativeTurnId: string): void
}

const turnIdOf = ({ params }: CodexMessage) => filledText(params.turnId) ?? filledText(object(params.turn)?.id)

/** Nobody knows whether it still works. */
export class UnstoppedTurn extends Error {
  override readonly name = 'UnstoppedTurn'
}

/** An interrupted turn leaves its commands running; only the clean-up ends them. */
export async function stopTurn(codex: CodexConnection, threadId: string, turnId: string): Promise<void> {
  await codex.call('turn/interrupt', { threadId, turnId }).catch((error: unknown) => {
    // The turn has ended by itself meanwhile.
    if (!(error instanceof CodexRefusal)) throw error
  })
  await codex.call('thread/backgroundTerminals/clean', { threadId })
}

/** Settles when the turn has ended, and with it what it had started. Null when Codex was lost on the way. */
export async function runTurn(codex: CodexConnection, work: CodexTurn): Promise<TurnEnd | null> {
  const { threadId, report, signal } = work
  const ended = Promise.withResolvers<TurnEnd | null>()
  const eventOf = createTurnEvents()
  const early: CodexMessage[] = []
  let turnId: string | null = null
  let hasBegun = false
  const stops: Promise<void>[] = []
  const runningTools = new Map<string, ReportedTool>()
  let patience: NodeJS.Timeout | undefined

  function stop(): void {
    // Codex declines it before the turn has begun, and would then run it to its end.
    if (turnId === null || !hasBegun || stops.length > 0) return
    const unstopped = new UnstoppedTurn('Codex does not stop')
    const stopping = stopTurn(codex, threadId, turnId).catch(() => {
      throw unstopped
    })
    stopping.catch(ended.reject)
    stops.push(stopping)
    patience = setTimeout(() => ended.reject(unstopped), stopLimitMs)
  }

  function take(notice: CodexMessage): void {
    if (turnIdOf(notice) !== turnId) return
    if (notice.method === 'turn/started') {
      hasBegun = true
      work.onBegin?.(turnId!)
      if (signal.aborted) stop()
    }
    const end = notice.method === 'turn/completed' ? turnEndOf(object(notice.params.turn) ?? {}) : null
    if (end) return ended.resolve(end)
    const event = eventOf(notice)
    if (!event) return
    reportEvent(report, event)
    if (event.kind !== 'tool') return
    if (event.tool.status === 'running') runningTools.set(event.tool.id, event.tool)
    else runningTools.delete(event.tool.id)
  }

  signal.throwIfAborted()
  const unfollow = codex.follow(threadId, {
    // Which turn is ours, only the answer says.
    notice(notice) {
      if (turnId === null) early.push(notice)
      else take(notice)
    },
  })
  signal.addEventListener('abort', stop)
  void codex.ended.then(() => ended.resolve(null))
  try {
    const answer = await codex.call('turn/start', { threadId, ...work.params }).catch((error: unknown) => {
      if (error instanceof CodexRefusal) throw error
      return null
    })
    if (!answer) return null
    turnId = required(filledText(object(answer.turn)?.id), 'Codex has not named the turn')
    for (const notice of early) take(notice)
    const end = await ended.promise
    await Promise.all(stops)
    // Codex says nothing more of what was stopped with the turn.
    if (end?.status === 'interrupted')
      for (const tool of runningTools.values()) report.tool({ ...tool, status: 'failed' })
    return end
  } finally {
    clearTimeout(patience)
    signal.removeEventListener('abort', stop)
    unfollow()
  }
}
