import { z } from 'zod'
import { agentDetail } from './agent-records.ts'
import { agentPath, type Api, idempotencyKey, json, readBody, readQuery, Refusal, text } from './http.ts'
import { agentOf, type Service } from './service.ts'

const part = text.min(1).max(200).optional()
const pixelDesign = z.strictObject({ seed: part, shape: part, palette: part, topping: part })

export function addAvatarRoutes(api: Api, service: Service): void {
  /** By agent and idempotency key: a repeated request changes nothing. */
  const seen = new Set<string>()

  api.post(`${agentPath}/avatar/generate`, async (c) => {
    readQuery(c, { style_catalog: z.literal('2') })
    const { pixel_design: design } = await readBody(c, { pixel_design: pixelDesign })
    const agent = agentOf(service, c)
    if (!agent.canManage) throw new Refusal(403, 'Only a manager of this agent can do that.')
    const key = JSON.stringify([agent.id, idempotencyKey(c)])
    if (!seen.has(key)) {
      seen.add(key)
      agent.avatar = design
      agent.persona = { colour: design.palette ?? '', character: design.shape ?? '' }
    }
    return json({ agent: agentDetail(agent) })
  })
}
