import { isObject } from '#shared/checks.ts'
import type { LocalHostMethod } from '#shared/local-agents/methods.ts'

export interface LocalAgentEvent {
  readonly name: string
  readonly provider?: string
}

type Find = (input: unknown, answer: unknown) => LocalAgentEvent | null

const isTrue = (value: unknown, member: string) => isObject(value) && value[member] === true
const always =
  (name: string): Find =>
  () => ({ name })
const when =
  (member: string, name: string): Find =>
  (_, answer) =>
    isTrue(answer, member) ? { name } : null

function newConnection(answer: unknown): LocalAgentEvent {
  const mode = isObject(answer) && typeof answer.mode === 'string' ? answer.mode : undefined
  return { name: 'local_inference_connection_created', ...(mode !== undefined && { provider: mode }) }
}
const whenCreated: Find = (_, answer) => (isTrue(answer, 'created') ? newConnection(answer) : null)

const finders: Partial<Record<LocalHostMethod, Find>> = {
  saveAgent: (input) => ({ name: isObject(input) && input.id ? 'local_agent_updated' : 'local_agent_created' }),
  deleteAgent: when('deleted', 'local_agent_deleted'),
  createThread: always('local_thread_created'),
  importNative: always('local_thread_created'),
  adoptNative: always('local_thread_created'),
  submit: when('fresh', 'local_message_sent'),
  saveRoutine: always('local_routine_created'),
  updateRoutine: when('changed', 'local_routine_updated'),
  deleteRoutine: when('deleted', 'local_routine_deleted'),
  saveCodexInference: whenCreated,
  saveQuillmarInference: whenCreated,
  saveInference: (_, answer) => newConnection(answer),
  unlockInference: () => ({ name: 'local_inference_connection_updated', provider: 'direct' }),
  removeInference: when('deleted', 'local_inference_connection_deleted'),
}

/** What the product's analytics learn of a call that has succeeded: that it happened, and nothing of what was in it. */
export const localAgentAnalyticsEvent = (method: LocalHostMethod, input: unknown, answer: unknown) =>
  finders[method]?.(input, answer) ?? null
