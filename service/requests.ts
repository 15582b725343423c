import { isObject, type JsonObject } from '#shared/checks.ts'
import { isEmptyFormValue, isFormValue } from '#shared/records/form-field.ts'
import type { FormSpec } from '#shared/records/form-spec.ts'
import { parseInteraction } from '#shared/records/interaction.ts'
import { demoRequests } from './demo/requests/index.ts'
import { type Agent, type Conversation, newId, type User } from './workspace.ts'

/** A request as it stands with the service. */
export interface StoredRequest {
  readonly id: string
  revision: number
  status: string
  payload: JsonObject
  capabilities: JsonObject
  response: JsonObject | null
  delivery: JsonObject
  readonly [member: string]: unknown
}

/** An answer counts once: the same key brings back what came of it. */
interface Accepted {
  readonly fingerprint: string
  readonly request: StoredRequest
}

export interface Requests {
  readonly accepted: Map<string, Accepted>
  find(agent: Agent, conversation: Conversation, id: string): StoredRequest | null
  /** Skills that other agents offer in the conversation. */
  offers(agent: Agent, conversation: Conversation): StoredRequest[]
  /** How many answers counted, for each request that has one. */
  counts(): Readonly<Record<string, number>>
  /** Gives the request a new revision, with these members changed. */
  change(requestId: string, changes?: Partial<Pick<StoredRequest, 'payload' | 'status' | 'capabilities'>>): void
  /** Takes the answer, or says what is wrong with it. */
  answer(request: StoredRequest, user: User, answer: JsonObject): Readonly<Record<string, string[]>> | null
  cancel(request: StoredRequest): void
  connect(request: StoredRequest): void
  dispose(): void
}

const offerHosts = new Set(['agent_front_desk'])

const resultOf = (kind: unknown, payload: JsonObject, answer: JsonObject): JsonObject | undefined => {
  const part = (name: string) => payload[name] as JsonObject
  switch (kind) {
    case 'connection_enable':
    case 'connection_connect':
      return { id: part('connection').id, generation: part('connection').generation }
    case 'repository_access':
      return { repository: payload.repository }
    case 'agent_archive':
      return { archived_agent_id: part('agent').id }
    case 'agent_create':
      return { created_agent_id: newId('agent'), slug: part('new_agent').slug }
    case 'skill_install':
      return {
        skills: (answer.selected_skills as string[]).map((name) =>
          name === 'safety-briefing'
            ? { name, status: 'failed', error: 'The name is taken by another skill.' }
            : { name, status: 'installed' },
        ),
      }
    case 'slack_connect':
      return { workspace_name: 'Tern Ferries' }
    case 'slack_message':
      return { status: 'sent', channel: part('slack_message').channel, ts: '1781600400.000200' }
    case 'ostrel_run':
      return { project_id: 'project_booking', run_id: `verification_run_${Date.now()}` }
    case 'ostrel_deep_scan':
      return {
        project_id: 'project_booking',
        scan_id: 'tavploration_1',
        url: 'https://app.quillmar.example/tern/ostrel/deepscan/tavploration_1',
      }
    case 'ostrel_project_access':
      return { project_id: part('ostrel_project').id }
    default:
      return undefined
  }
}

/** What the person still has to mend, by the path of the field. */
function fieldErrors({ fields }: FormSpec, answer: JsonObject): Record<string, string[]> {
  const errors: Record<string, string[]> = {}
  const check = (values: unknown, prefix: string) => {
    for (const field of fields) {
      const value = isObject(values) ? values[field.key] : undefined
      const problem =
        field.required && isEmptyFormValue(value)
          ? 'is required'
          : isFormValue(value, field)
            ? null
            : typeof value === 'string' && field.max_length && value.length > field.max_length
              ? `is ${value.length - field.max_length} characters too long`
              : 'is not possible'
      if (problem) errors[prefix + field.key] = [problem]
    }
  }
  if (Array.isArray(answer.items))
    for (const item of answer.items as JsonObject[]) check(item.values, `${String(item.id)}/`)
  else check(answer.values, '')
  return errors
}

export function createRequests(): Requests {
  const stored = new Map<string, StoredRequest>()
  const timers = new Set<NodeJS.Timeout>()
  const accepted: Requests['accepted'] = new Map()
  const counts: Record<string, number> = {}

  const later = (ms: number, action: () => void) => {
    const timer = setTimeout(() => {
      timers.delete(timer)
      action()
    }, ms)
    timers.add(timer)
  }

  const create = (id: string, conversation: Conversation): StoredRequest | null => {
    const demo = demoRequests()[id.split('_')[1] ?? '']
    if (!demo) return null
    const { kind, payload, capabilities, answer, status } = demo
    const isOver = answer !== undefined || status !== undefined
    const request: StoredRequest = {
      id,
      conversation_id: conversation.id,
      schema_version: 1,
      kind,
      revision: isOver ? 2 : 1,
      status: status ?? (answer ? 'completed' : 'awaiting_input'),
      payload: structuredClone(payload),
      expires_at: new Date(Date.now() + 86_400_000).toISOString(),
      capabilities: { can_respond: true, can_cancel: false, ...capabilities },
      response: answer
        ? {
            receipt_id: newId('receipt'),
            actor_id: 'usr_ada',
            actor_name: 'Ada Holm',
            accepted_at: new Date(Date.now() - 86_400_000).toISOString(),
            answer,
          }
        : null,
      delivery: { status: answer ? 'accepted' : 'none' },
    }
    if (!parseInteraction(request) && payload.title !== '') throw new Error(`The request ${id} is invalid`)
    return request
  }

  const keyOf = (agent: Agent, conversation: Conversation, id: string) =>
    JSON.stringify([agent.id, conversation.id, id])

  const obtain = (agent: Agent, conversation: Conversation, id: string): StoredRequest | null => {
    const key = keyOf(agent, conversation, id)
    const found = stored.get(key) ?? create(id, conversation)
    if (found) stored.set(key, found)
    return found
  }

  return {
    accepted,
    find(agent, conversation, id) {
      const isShown =
        id.startsWith('request_offer_') ||
        conversation.messages.some(({ parts }) => parts?.some(({ request_id }) => request_id === id))
      return isShown ? obtain(agent, conversation, id) : null
    },
    offers(agent, conversation) {
      const offer = offerHosts.has(agent.id) && obtain(agent, conversation, 'request_offer_demo')
      return offer ? [offer] : []
    },
    counts: () => counts,
    change(requestId, changes = {}) {
      const request = [...stored.values()].find(({ id }) => id === requestId)
      if (!request) throw new Error(`Nobody has read the request ${requestId} yet`)
      Object.assign(request, structuredClone(changes))
      request.revision += 1
    },
    answer(request, user, answer) {
      const { kind, payload } = request
      const errors = kind === 'form' && answer.confirmed ? fieldErrors(payload.form as FormSpec, answer) : {}
      if (Object.keys(errors).length > 0) return errors
      const result = answer.confirmed ? resultOf(kind, payload, answer) : undefined
      const takesTime = kind === 'skill_install' && answer.confirmed === true
      const response = {
        receipt_id: newId('receipt'),
        actor_id: user.id,
        actor_name: user.name,
        accepted_at: new Date().toISOString(),
        answer,
        ...(result && !takesTime && { result }),
      }
      const next = { ...request, response, status: 'completed' }
      if (!parseInteraction(next)) return { answer: ['does not fit the request'] }
      Object.assign(request, {
        response,
        status: takesTime ? 'processing' : 'completed',
        delivery: { status: 'pending' },
        revision: request.revision + 1,
      })
      counts[request.id] = (counts[request.id] ?? 0) + 1
      later(2000, () => {
        Object.assign(request, {
          status: 'completed',
          delivery: { status: 'accepted' },
          revision: request.revision + 1,
        })
        if (takesTime) Object.assign(request.response!, { result })
      })
      return null
    },
    cancel(request) {
      Object.assign(request, { status: 'cancelled', revision: request.revision + 1 })
      counts[request.id] = (counts[request.id] ?? 0) + 1
    },
    connect(request) {
      const { payload } = request
      const provider = payload.provider as JsonObject
      Object.assign(request, {
        payload: { ...payload, setup: { phase: 'consent_required' } },
        revision: request.revision + 1,
      })
      // Nobody signs in anywhere here, so it is as if they did.
      later(6000, () => {
        if (request.status !== 'awaiting_input') return
        const connection = {
          id: newId('agent_connection'),
          generation: 1,
          name: String(provider.name),
          toolkit: provider.toolkit,
          identity_label: 'crew@tern.example',
        }
        Object.assign(request, {
          payload: { ...payload, setup: { phase: 'connected' }, connection },
          capabilities: { can_respond: true, can_cancel: true, can_connect: false },
          revision: request.revision + 1,
        })
      })
    },
    dispose() {
      for (const timer of timers) clearTimeout(timer)
      timers.clear()
    },
  }
}
