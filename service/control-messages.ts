import { z } from 'zod'
import { createHeldMessages, type ThreadDelivery } from './demo/held-messages.ts'
import {
  type Api,
  json,
  optionalText,
  organizationPath,
  orletPath,
  pageOf,
  readBody,
  readQuery,
  Refusal,
  text,
} from './http.ts'
import type { LocalThread } from './personal-computer.ts'
import { agentOf, organizationOf, type Service } from './service.ts'

const heldPageSize = 2
const threadsPerPage = 2
const outcomes = { approve: 'approved', dismiss: 'dismissed' } as const

/** The messages to coding agents on a person's computer that wait until somebody approves them. */
export function addControlMessageRoutes(api: Api, service: Service): void {
  const seeds = createHeldMessages()
  const deliveries = new Map<string, ThreadDelivery>()
  const deliveryOf = ({ id }: LocalThread): ThreadDelivery =>
    deliveries.getOrInsertComputed(id, () => ({
      version: 1,
      restricted: false,
      ask_first: false,
      reply_with_final_answer: null,
      allowed_senders: [],
      held: [],
      final_replies: [],
      decisions: [],
      ...seeds[id],
    }))
  const shown = (held: ThreadDelivery['held'][number]) => ({
    ...held,
    text: held.text ?? '',
    text_omitted: held.text === null,
  })

  api.get(`${organizationPath}/devices/:device/control_messages`, (c) => {
    const { cursor } = readQuery(c, { cursor: optionalText })
    const { agents } = organizationOf(service, c)
    const threads = service.computer.threads.filter(({ deviceId }) => deviceId === c.req.param('device'))
    const { items, next } = pageOf(threads, cursor, threadsPerPage)
    const messages = items.flatMap((thread) =>
      deliveryOf(thread).held.map((held) => ({
        ...shown(held),
        sender: held.sender || null,
        thread: { id: thread.id, title: thread.title, provider: thread.provider, device_name: thread.deviceName },
        agent_id: thread.agentId,
        agent_name: agents.find(({ id }) => id === thread.agentId)?.name ?? '',
      })),
    )
    return json({ messages, next_cursor: next })
  })

  const path = `${orletPath}/local_threads/:thread`
  const threadOf = (c: Parameters<typeof agentOf>[1]) =>
    service.computer.thread(agentOf(service, c).id, c.req.param('thread')!)

  function policyOf(thread: LocalThread, cursor?: string) {
    const { decisions, ...delivery } = deliveryOf(thread)
    const { items, next } = pageOf(delivery.held, cursor, heldPageSize)
    const device = service.workspace.organizations
      .flatMap(({ devices }) => devices)
      .find(({ id }) => id === thread.deviceId)
    return {
      ...delivery,
      held: items.map(shown),
      next_cursor: next,
      final_answers_available: thread.provider === 'claude',
      recent_decisions: decisions,
      computer_restricted: device?.control_delivery_policy.restricted === true,
    }
  }

  const assertVersion = (delivery: ThreadDelivery, expected: number) => {
    if (expected !== delivery.version) throw new Refusal(409, 'These preferences changed.')
  }

  api.get(`${path}/delivery_policy`, (c) => {
    const { cursor } = readQuery(c, { cursor: optionalText })
    return json({ policy: policyOf(threadOf(c), cursor) })
  })

  api.put(`${path}/delivery_policy`, async (c) => {
    const { expected_version: expected, ...preferences } = await readBody(c, {
      expected_version: z.number(),
      restricted: z.boolean(),
      ask_first: z.boolean(),
      reply_with_final_answer: z.boolean().nullable().optional(),
      allowed_senders: z.array(text),
    })
    const thread = threadOf(c)
    const delivery = deliveryOf(thread)
    assertVersion(delivery, expected)
    Object.assign(delivery, preferences, { version: expected + 1 })
    return json({ policy: policyOf(thread) })
  })

  api.put(`${path}/deliveries/:delivery`, async (c) => {
    const body = await readBody(c, { decision: z.enum(['approve', 'dismiss']), expected_version: z.number() })
    const thread = threadOf(c)
    const delivery = deliveryOf(thread)
    const id = c.req.param('delivery')
    const decided = delivery.decisions.find((one) => one.id === id)
    // The same decision once more is the same decision.
    if (decided?.consent_decision === outcomes[body.decision]) return json({ policy: policyOf(thread) })
    if (decided) throw new Refusal(409, 'This message was decided already.')
    const held = delivery.held.find((one) => one.id === id)
    if (!held) throw new Refusal(404, 'The message does not exist.')
    assertVersion(delivery, body.expected_version)
    delivery.held = delivery.held.filter((one) => one !== held)
    delivery.decisions.unshift({ id, consent_decision: outcomes[body.decision] })
    delivery.version++
    if (body.decision === 'approve') {
      const relay = { sender_name: held.sender || 'Unknown sender', device_name: thread.deviceName }
      thread.messages.push({ id, role: 'user', text: held.text ?? 'The original message', turn_id: null, relay })
    }
    return json({ policy: policyOf(thread) })
  })

  api.get(`${path}/deliveries/:delivery`, (c) => {
    readQuery(c, { expected_version: text })
    const thread = threadOf(c)
    const isDecided = deliveryOf(thread).decisions.some(({ id }) => id === c.req.param('delivery'))
    return json({
      policy: policyOf(thread),
      decision_pending: false,
      recovery_message: isDecided ? null : 'The decision did not arrive. Decide again.',
    })
  })
}
