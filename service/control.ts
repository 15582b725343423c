import { z } from 'zod'
import { faultSettings } from './faults.ts'
import { type Api, done, json, optionalText, readBody, readQuery, Refusal, text } from './http.ts'
import type { Service } from './service.ts'
import type { Agent } from './workspace.ts'

const agentChanges = {
  id: text,
  gateway: z.enum(['ready', 'starting', 'draining', 'failed']).optional(),
  revoked: z.boolean().optional(),
  status: z.enum(['active', 'paused', 'archived', 'draft']).optional(),
}

/** Switches and counts for tests; no part of the service itself. */
export function addControlRoutes(api: Api, service: Service): void {
  const { faults, log, streams, workspace } = service
  const agents = () => workspace.organizations.flatMap((organization) => organization.agents)
  const findAgent = (id: string): Agent => {
    const agent = agents().find((one) => one.id === id)
    if (!agent) throw new Refusal(404, `No agent ${id}`)
    return agent
  }

  api.get('/_faults', () => json(faults.current))

  api.post('/_faults', async (c) => {
    const {
      clear,
      cutStreams,
      signOut,
      agents: changed,
      ...changes
    } = await readBody(c, {
      ...faultSettings.partial().shape,
      /** Back to normal, before the other members apply. */
      clear: z.literal(true).optional(),
      cutStreams: z.literal(true).optional(),
      /** Every token ends: the next request of anybody answers 401. */
      signOut: z.literal(true).optional(),
      agents: z.array(z.strictObject(agentChanges)).optional(),
    })
    if (clear) faults.clear()
    faults.set(changes)
    if (signOut) service.sessions.revokeAll()
    for (const { id, ...change } of changed ?? []) {
      const agent = findAgent(id)
      Object.assign(agent, change)
      if (change.revoked) {
        for (const conversation of agent.conversations.values()) {
          streams.publish(conversation, 'error', {
            message: 'Agent access is no longer authorized.',
            code: 'unauthorized',
          })
          streams.end(conversation)
        }
      } else if (change.gateway && change.gateway !== 'ready') {
        for (const conversation of agent.conversations.values()) {
          streams.publish(conversation, 'error', {
            message: 'The agent is not available.',
            code: 'unavailable',
            ...(change.gateway === 'draining' && { recovery_code: 'deploy_draining' }),
          })
          streams.end(conversation)
        }
      }
    }
    if (cutStreams) streams.cutAll()
    return json(faults.current)
  })

  api.post('/_events', async (c) => {
    const event = await readBody(c, {
      agent: text,
      conversation: text.default('main'),
      kind: text,
      data: z.looseObject({}),
    })
    const conversation = findAgent(event.agent).conversations.get(event.conversation)
    if (!conversation) throw new Refusal(404, `No conversation ${event.conversation}`)
    streams.publish(conversation, event.kind, event.data)
    return done()
  })

  api.get('/_log', (c) => json(log.find(readQuery(c, { find: optionalText }).find)))

  api.delete('/_log', () => {
    log.clear()
    return done()
  })

  api.get('/_messages', () => {
    const texts: string[] = []
    const conversations = agents().flatMap((agent) =>
      [...agent.conversations.values()].map((conversation) => {
        const written = [...conversation.messages, ...conversation.held.map(({ message }) => message)]
        const people = written.filter(({ role }) => role === 'user')
        texts.push(...people.map(({ text: asked }) => asked))
        return {
          agent_id: agent.id,
          conversation_id: conversation.id,
          user: people.length,
          all: written.length,
        }
      }),
    )
    const repeated = [...Map.groupBy(texts, String)].filter(([, same]) => same.length > 1)
    return json({
      user: texts.length,
      repeated: Object.fromEntries(repeated.map(([written, same]) => [written, same.length])),
      conversations,
    })
  })
}
