import { isObject, type JsonObject } from '#shared/checks.ts'
import { flag, type Reader, readWhen, recordOf, text } from '#shared/readers.ts'
import { normalizeMessage } from '#shared/records/message.ts'
import { parseWebAddress } from '#shared/web-address.ts'
import { checkCard } from '../api/card-check.ts'
import {
  conversationRecord,
  conversationRun,
  deviceActivity,
  imageGeneration,
  pendingQuestion,
} from '../api/conversation-record.ts'
import type { AgentEvent } from './types.ts'

export const eventKinds = [
  'snapshot',
  'delta',
  'message',
  'run',
  'browser',
  'agent_browser',
  'ui_action',
  'device',
  'image_generation',
  'reasoning',
  'workflow_draft',
  'question',
  'renew',
  'error',
] as const

export type EventKind = (typeof eventKinds)[number]

const isText = (value: unknown): value is string => typeof value === 'string'
const isFilledText = (value: unknown): value is string => isText(value) && value !== ''

function check(condition: boolean): asserts condition {
  if (!condition) throw new Error('Invalid agent event')
}

/** Reads the event, or one member of it, as a whole. */
const readWhole =
  <T extends object>(read: Reader<T>) =>
  (value: unknown): T => {
    const record = read(value)
    check(record !== undefined)
    return record
  }
const readQuestion = readWhole(pendingQuestion)
const readActivity = readWhole(deviceActivity)

interface Delta {
  readonly run_id: string
  readonly seq: number
  readonly delta_text: string
  readonly text?: string
  readonly replace?: boolean
  readonly message_id?: string
}

/** The checked members of each kind; null drops the event. */
const readers: { readonly [Kind in EventKind]: (data: JsonObject) => object | null } = {
  snapshot: readWhole(conversationRecord(checkCard)),
  delta: readWhole(
    recordOf<Delta>(
      { run_id: text, seq: readWhen((value): value is number => Number.isSafeInteger(value)), delta_text: text },
      { text, replace: flag, message_id: text },
    ),
  ),
  message: (data) => ({ ...data, message: normalizeMessage(data.message, checkCard) }),
  run: readWhole(conversationRun),
  browser(data) {
    const { id, url } = data
    check(isFilledText(id) && isText(url) && url.length <= 8192 && parseWebAddress(url) !== null)
    return data
  },
  agent_browser(data) {
    check(isFilledText(data.id))
    return data
  },
  ui_action(data) {
    check(isFilledText(data.id) && typeof data.action === 'object' && data.action !== null)
    return data
  },
  device: (data) => ({ ...data, activity: readActivity(data.activity) }),
  image_generation: (data) => imageGeneration(data) ?? null,
  reasoning(data) {
    check(isText(data.run_id) && isText(data.title))
    return data
  },
  workflow_draft(data) {
    const { run_id, tool_call_id, draft } = data
    check(isText(run_id) && isText(tool_call_id) && isObject(draft))
    check([draft.definition, draft.pipeline_checkpoints, draft.pipeline_commands].every(isObject))
    return data
  },
  question({ pending_question: question, ...data }) {
    return { ...data, pending_question: question === null ? null : readQuestion(question) }
  },
  renew: (data) => data,
  error(data) {
    check(isText(data.message))
    return data
  },
}

/** Kinds that speak of the stream and not of a conversation. */
const streamKinds: readonly EventKind[] = ['error', 'renew']

/** One event of the stream, checked; null when it is to be dropped. Whatever cannot be read throws. */
export function readAgentEvent(kind: EventKind, received: string): AgentEvent | { readonly type: 'renew' } | null {
  const data: unknown = JSON.parse(received)
  check(isObject(data))
  check(streamKinds.includes(kind) || isText(data.conversation_id))
  const members = readers[kind](data)
  return members && ({ ...members, type: kind } as unknown as AgentEvent)
}
