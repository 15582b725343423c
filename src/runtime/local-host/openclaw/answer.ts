import { pause } from '#shared/clock.ts'
import type { JsonObject } from '#shared/checks.ts'
import type { OpenConnection } from '../inference/connections.ts'
import type { TurnReport } from '../turns/agent-runtime.ts'
import { problemOf, rateLimitPause } from './failures.ts'
import { askModel, ModelRefusal, type ToolCall } from './model-stream.ts'

const longestReply = 1_000_000
const mostCalls = 1000
/** What all calls of one answer may say. */
const longestCalls = 16 * 1024 * 1024

export type Reply = ReturnType<typeof createReply>

/** The reply of a whole turn, with a line between its messages. */
export function createReply(report: TurnReport) {
  let said = ''
  let gap = ''
  let answerStart = 0
  return {
    isTooLong: () => said.length > longestReply,
    add(text: string) {
      if (!text) return
      report.text(gap + text)
      said += gap + text
      gap = ''
    },
    endMessage() {
      if (said) gap = '\n\n'
    },
    beginAnswer() {
      answerStart = said.length
    },
    /** For an answer that broke off, when another one is to take its place. */
    takeBackAnswer() {
      if (said.length === answerStart) return
      said = said.slice(0, answerStart)
      gap = said && '\n\n'
      report.text(said, { replace: true })
    },
  }
}

export interface Answer {
  readonly text: string
  readonly calls: readonly ToolCall[]
  /** It met a limit, the model's or ours. */
  readonly isCut: boolean
}

async function listen(events: ReturnType<typeof askModel>, reply: Reply): Promise<Answer> {
  const calls: ToolCall[] = []
  let text = ''
  let said = 0
  for await (const event of events) {
    if (event.kind === 'end') return { text, calls, isCut: event.isCut }
    if (event.kind === 'call') {
      calls.push(event.call)
      said += event.call.id.length + event.call.name.length + event.call.arguments.length
      // A server that never stops would fill the memory, and end the work of all agents.
      if (calls.length > mostCalls || said > longestCalls) return { text, calls: [], isCut: true }
      continue
    }
    text += event.text
    reply.add(event.text)
    if (event.kind === 'break') reply.endMessage()
    if (reply.isTooLong()) return { text, calls: [], isCut: true }
  }
  throw new Error('The answer of the model broke off')
}

export interface Question {
  /** Asked before each try, since keys change. */
  open(): OpenConnection
  readonly body: JsonObject
  readonly reply: Reply
  readonly report: TurnReport
  readonly signal: AbortSignal
}

/** One answer of the model. While its server asks for patience, the person is told and it waits. */
export async function askPatiently({ open, body, reply, report, signal }: Question): Promise<Answer> {
  for (let tries = 0; ; tries++) {
    const { endpoint, key, model, ended } = open()
    reply.beginAnswer()
    const events = askModel({
      endpoint,
      key,
      body: { ...body, model, store: false, stream: true },
      signal: AbortSignal.any([signal, ended]),
    })
    try {
      return await listen(events, reply)
    } catch (error) {
      const isRateLimit = error instanceof ModelRefusal && error.status === 429 && problemOf(error) === 'rate-limit'
      const delay = isRateLimit ? rateLimitPause(error, tries) : null
      if (delay === null) throw error
      report.waitsFor('rate-limit')
      await pause(delay, signal)
      report.waitsFor(null)
    }
  }
}
