import { z } from 'zod'
import { conversationRecord } from './conversation-record.ts'
import { type Api, type Call, json, optionalText, orletPath, readBody, readQuery, Refusal, text } from './http.ts'
import { agentOf, assertReady, conversationOf, inputKey, organizationOf, type Service, userOf } from './service.ts'
import { mainConversationId } from './workspace.ts'

export function addConversationRoutes(api: Api, service: Service): void {
  const readerOf = (c: Call) => ({
    user: userOf(service, c),
    organization: organizationOf(service, c),
    agent: agentOf(service, c),
    pageSize: service.historyPageSize,
  })

  api.get(orletPath, (c) => {
    const query = readQuery(c, {
      conversation_id: optionalText,
      cursor: z.string().regex(/^\d+$/).optional(),
      run_id: optionalText,
      requester_membership_id: optionalText,
    })
    const reader = readerOf(c)
    assertReady(reader.agent)
    const conversation = conversationOf(reader.agent, query.conversation_id)
    const key = c.req.header('Idempotency-Key')
    const inputRunId = key && (service.accepted.get(inputKey(reader.agent, key))?.run?.run_id ?? null)
    return json(
      conversationRecord(reader, conversation, {
        cursor: query.cursor,
        runId: query.run_id,
        inputRunId: inputRunId || undefined,
      }),
    )
  })

  api.get(`${orletPath}/events`, (c) => {
    const query = readQuery(c, { conversation_id: text, device_activity_providers: optionalText })
    const reader = readerOf(c)
    const { agent } = reader
    const conversation = conversationOf(agent, query.conversation_id)
    if (agent.gateway !== 'ready')
      return service.streams.refuse(conversation, {
        message: 'The agent is not available.',
        code: 'unavailable',
        ...(agent.gateway === 'draining' && { recovery_code: 'deploy_draining' }),
      })
    if (conversation.id === mainConversationId) agent.unread = false
    return service.streams.open(
      conversation,
      { signal: c.req.raw.signal, cut: () => c.env.outgoing?.destroy() },
      () => [
        ['snapshot', conversationRecord(reader, conversation)],
        ...(conversation.reasoning && conversation.active
          ? [['reasoning', { run_id: conversation.active.run_id, title: conversation.reasoning }] as [string, object]]
          : []),
      ],
    )
  })

  api.post(`${orletPath}/warm`, async (c) => {
    const { conversation_id } = await readBody(c, { conversation_id: text })
    conversationOf(agentOf(service, c), conversation_id)
    return json({ status: 'ready' })
  })

  api.post(`${orletPath}/marked_read`, async (c) => {
    await readBody(c, { surface: text, source: text })
    agentOf(service, c).unread = false
    return json({})
  })

  api.post(`${orletPath}/browser_opened`, async (c) => {
    await readBody(c, { surface: text, source: z.enum(['link', 'button', 'agent']) })
    agentOf(service, c)
    return json({})
  })

  api.get(`${orletPath}/message_image`, (c) => {
    const query = readQuery(c, { conversation_id: text, message_id: text, index: z.string().regex(/^[0-7]$/) })
    conversationOf(agentOf(service, c), query.conversation_id)
    const image = service.workspace.images.get(query.message_id)?.[Number(query.index)]
    if (!image) throw new Refusal(404, 'The image does not exist.')
    return new Response(Buffer.from(image.bytes), { headers: { 'Content-Type': image.type } })
  })
}
