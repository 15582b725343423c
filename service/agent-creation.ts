import { z } from 'zod'
import { agentDetail } from './agent-records.ts'
import { createAgent } from './demo/build.ts'
import { type Api, idempotencyKey, json, organizationPath, readBody, readQuery, Refusal, text } from './http.ts'
import { organizationOf, type Service } from './service.ts'
import { type Agent, newId } from './workspace.ts'

const looks = [
  ['gem', 'lagoon'],
  ['heart', 'tangerine'],
  ['bunny', 'buttercup'],
  ['flower', 'periwinkle'],
] as const

export function addAgentCreationRoutes(api: Api, service: Service): void {
  /** By organization and idempotency key: the same request gives the same agent. */
  const made = new Map<string, Agent>()

  api.post(`${organizationPath}/agents`, async (c) => {
    readQuery(c, { viewer_time_zone: text })
    const body = await readBody(c, {
      runtime_version: z.literal('v2'),
      name: text,
      visibility: z.enum(['private', 'organization']).optional(),
      configuration: z.strictObject({ connection_grants: z.array(text).min(1) }).optional(),
    })
    const organization = organizationOf(service, c)
    const key = JSON.stringify([organization.id, idempotencyKey(c)])
    const earlier = made.get(key)
    if (earlier) return json({ agent: agentDetail(earlier) })
    const name = body.name.trim()
    if (name === '' || organization.agents.some((agent) => agent.name === name))
      throw new Refusal(422, 'Choose another name.', {
        errors: { name: [name === '' ? 'Write a name.' : 'Another agent has this name.'] },
      })
    const [shape, palette] = looks[organization.agents.length % looks.length]!
    const agent = createAgent({
      id: newId('agent'),
      name,
      role: '',
      preview: '',
      visibility: body.visibility ?? 'private',
      avatar: { shape, palette, topping: 'none' },
      connections: new Map(
        body.configuration?.connection_grants.map((grant) => [grant.split(':')[0]!, { enabled: true, generation: 1 }]),
      ),
    })
    organization.agents = [agent, ...organization.agents]
    made.set(key, agent)
    return json({ agent: agentDetail(agent) }, 201)
  })
}
