import { z } from 'zod'
import { agentDetail, agentSummary } from './agent-records.ts'
import { modelChoices } from './demo/models.ts'
import {
  agentPath,
  type Api,
  done,
  json,
  optionalText,
  organizationPath,
  pageOf,
  readBody,
  readQuery,
  Refusal,
  text,
} from './http.ts'
import { agentOf, organizationOf, type Service } from './service.ts'
import type { Agent, Organization } from './workspace.ts'

const rosterPageSize = 100

function assertVersion(agent: Agent, expected: number): void {
  if (expected !== agent.sharingVersion)
    throw new Refusal(409, 'This agent changed. Try again.', { code: 'stale_version' })
}

function assertManages(agent: Agent): void {
  if (!agent.canManage) throw new Refusal(403, 'Only a manager of this agent can do that.')
}

export function addAgentRoutes(api: Api, service: Service): void {
  const visible = ({ agents }: Organization) => agents.filter(({ revoked }) => !revoked)

  api.get(`${organizationPath}/agents/page/roster`, (c) => {
    const { cursor } = readQuery(c, { cursor: optionalText })
    const { items, next } = pageOf(visible(organizationOf(service, c)), cursor, rosterPageSize)
    return json({ pinned_agent: null, agents: items.map(agentSummary), pagination: { next } })
  })

  api.get(`${organizationPath}/agents/page`, (c) => {
    const query = readQuery(c, { agent: optionalText, cursor: optionalText })
    const agents = visible(organizationOf(service, c))
    const selected = query.agent ? agents.find(({ id }) => id === query.agent) : agents[0]
    if (query.agent && !selected) throw new Refusal(404, 'The agent does not exist.')
    const { items, next } = pageOf(agents, query.cursor, rosterPageSize)
    return json({
      selected_agent: selected ? agentDetail(selected) : null,
      agents: items.map(agentSummary),
      pagination: { next },
      creation_enabled: true,
      runtime_versions: ['v2'],
      model_choices: modelChoices,
    })
  })

  api.post(`${organizationPath}/agents/page/activity`, async (c) => {
    const { agent_ids } = await readBody(c, { agent_ids: z.array(text).max(200) })
    const asked = visible(organizationOf(service, c)).filter(({ id }) => agent_ids.includes(id))
    return json({
      agents: Object.fromEntries(
        asked.map(({ id, conversations }) => {
          const main = conversations.get('main')
          return [id, { latest_message_id: main?.messages.at(-1)?.id ?? null, revision: main?.revision ?? 0 }]
        }),
      ),
    })
  })

  api.patch(`${agentPath}/roster_position`, async (c) => {
    const move = await readBody(c, { before_id: optionalText, after_id: optionalText })
    const organization = organizationOf(service, c)
    const agent = agentOf(service, c)
    const neighbour = organization.agents.find(({ id }) => id === (move.before_id ?? move.after_id))
    if (!neighbour || neighbour === agent || (move.before_id && move.after_id))
      throw new Refusal(422, 'Name one other agent to move to.')
    const others = organization.agents.filter((other) => other !== agent)
    organization.agents = others.toSpliced(others.indexOf(neighbour) + (move.after_id ? 1 : 0), 0, agent)
    return done()
  })

  api.patch(`${agentPath}/rename`, async (c) => {
    const { name, expected_version } = await readBody(c, {
      name: text.trim().min(1).max(255),
      expected_version: z.number(),
    })
    const agent = agentOf(service, c)
    assertManages(agent)
    assertVersion(agent, expected_version)
    agent.name = name
    agent.sharingVersion += 1
    return json({ agent: agentDetail(agent) })
  })

  api.delete(agentPath, async (c) => {
    const { expected_version } = await readBody(c, { expected_version: z.number() })
    const agent = agentOf(service, c)
    assertManages(agent)
    assertVersion(agent, expected_version)
    const organization = organizationOf(service, c)
    organization.agents = organization.agents.filter((other) => other !== agent)
    for (const conversation of agent.conversations.values()) service.streams.end(conversation)
    return done()
  })

  api.get(`${agentPath}/avatar`, (c) => {
    readQuery(c, { version: text, asset: optionalText })
    throw new Refusal(404, `${agentOf(service, c).name} has no picture of its own.`)
  })
}
