import { isIdText, isObject, isOneOf, isSafeCount, type JsonObject, jsonBytes, utf8Length } from '#shared/checks.ts'
import { normalizeMessage, normalizeTranscript } from '#shared/records/message.ts'
import { parseWebAddress } from '#shared/web-address.ts'
import { maxActivities } from './activities.ts'
import type { AgentEvent, ConversationRecord, DeviceActivity, ImageGeneration } from './types.ts'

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

const runStatuses = ['running', 'completed', 'failed', 'cancelled', 'unknown'] as const
const deviceProviders = ['codex', 'mivet', 'claude'] as const
const deviceIdPattern = /^device_registration_[A-Za-z0-9_-]{1,160}$/
const maxActivitiesBytes = 262_144
const maxActivityTextBytes = 131_072

function isRunStatus(value: unknown): value is DeviceActivity['status'] {
  return isOneOf(runStatuses, value)
}

const isText = (value: unknown): value is string => typeof value === 'string'
const isFilledText = (value: unknown): value is string => isText(value) && value !== ''
const isShortText = (value: unknown): boolean => isFilledText(value) && value.length <= 256

function isImageGeneration(value: unknown): value is ImageGeneration {
  return (
    isObject(value) &&
    isShortText(value.run_id) &&
    isShortText(value.tool_call_id) &&
    typeof value.generating === 'boolean'
  )
}

function validateDeviceActivity(value: unknown): DeviceActivity {
  if (!isObject(value)) throw new Error('Invalid device activity')
  const { run_id, tool_call_id, seq, device_id, device_name, provider, status, text, truncated } = value
  const isValid =
    isIdText(run_id) &&
    isIdText(tool_call_id) &&
    isSafeCount(seq) &&
    isText(device_id) &&
    deviceIdPattern.test(device_id) &&
    isIdText(device_name, 1024) &&
    isOneOf(deviceProviders, provider) &&
    isRunStatus(status) &&
    isText(text) &&
    utf8Length(text) <= maxActivityTextBytes &&
    typeof truncated === 'boolean'
  if (!isValid) throw new Error('Invalid device activity')
  return { run_id, tool_call_id, seq, device_id, device_name, provider, status, text, truncated }
}

function check(condition: boolean): asserts condition {
  if (!condition) throw new Error('Invalid agent event')
}

const isAbsentOrList = (value: unknown): boolean => value === undefined || Array.isArray(value)

function readSnapshot(data: JsonObject): JsonObject {
  const { messages, pending_inputs, active_run_ids, image_generations, device_activities } = data
  check(typeof data.can_send === 'boolean' && typeof data.has_active_run === 'boolean')
  check(Array.isArray(messages) && isAbsentOrList(pending_inputs) && isAbsentOrList(active_run_ids))
  check(((active_run_ids as unknown[] | undefined) ?? []).every(isText))
  const members: JsonObject = {}
  if (image_generations !== undefined) {
    const list: unknown[] = Array.isArray(image_generations) ? image_generations : []
    members.image_generations = list.slice(0, maxActivities).filter(isImageGeneration)
  }
  if (device_activities !== undefined) {
    check(Array.isArray(device_activities) && device_activities.length <= maxActivities)
    check(jsonBytes(device_activities) <= maxActivitiesBytes)
    members.device_activities = device_activities.map(validateDeviceActivity)
  }
  return { ...normalizeTranscript(data as unknown as ConversationRecord), ...members }
}

/** The checked members of each kind; null drops the event. */
const readers: { readonly [Kind in EventKind]: (data: JsonObject) => JsonObject | null } = {
  snapshot: readSnapshot,
  delta(data) {
    check(isText(data.run_id) && Number.isSafeInteger(data.seq) && isText(data.delta_text))
    return data
  },
  message: (data) => ({ ...data, message: normalizeMessage(data.message) }),
  run(data) {
    check(isText(data.run_id) && isText(data.status))
    return data
  },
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
  device: (data) => ({ ...data, activity: validateDeviceActivity(data.activity) }),
  image_generation: (data) => (isImageGeneration(data) ? data : null),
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
  question(data) {
    const { pending_question: question } = data
    check(question === null || (isObject(question) && isText(question.id) && Array.isArray(question.questions)))
    return data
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
export function readAgentEvent(kind: EventKind, text: string): AgentEvent | { readonly type: 'renew' } | null {
  const data: unknown = JSON.parse(text)
  check(isObject(data))
  check(streamKinds.includes(kind) || isText(data.conversation_id))
  const members = readers[kind](data)
  return members && ({ ...members, type: kind } as unknown as AgentEvent)
}
