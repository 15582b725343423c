import { z } from 'zod'
import { catalog, connections } from './demo/panels.ts'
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
import { agentOf, organizationOf, type Service } from './service.ts'

const pageSize = 50

export function addIntegrationRoutes(api: Api, service: Service): void {
  const counts = (status: string) =>
    Object.fromEntries(
      [...Map.groupBy(connections, ({ toolkit }) => toolkit)].map(([toolkit, list]) => [
        toolkit,
        list.filter((one) => one.status === status).length,
      ]),
    )

  api.get(`${orletPath}/integrations`, (c) => {
    const query = readQuery(c, { catalog_q: optionalText, cursor: optionalText })
    const agent = agentOf(service, c)
    const { items, next } = pageOf(connections, query.cursor, pageSize)
    const search = (query.catalog_q ?? '').toLowerCase()
    return json({
      connections: items.map((connection) => {
        const { enabled, generation } = agent.connections.get(connection.id) ?? { enabled: false, generation: 1 }
        return { ...connection, enabled, generation, access: enabled ? 'on' : 'off' }
      }),
      catalog: catalog.filter(({ name }) => name.toLowerCase().includes(search)),
      pagination: { next },
      can_manage: agent.canManage,
      private_agent: agent.visibility === 'private',
      connect_as: 'organization',
      connect_as_by_toolkit: {},
      added_toolkits: [...new Set(connections.map(({ toolkit }) => toolkit))],
      accounts_path: `/${organizationOf(service, c).slug}/settings/integrations`,
      connected_counts: counts('active'),
      pending_counts: counts('pending'),
    })
  })

  api.post(`${orletPath}/integrations`, async (c) => {
    const body = await readBody(c, { connection_id: text, enabled: z.boolean(), generation: z.number() })
    const agent = agentOf(service, c)
    if (!connections.some(({ id }) => id === body.connection_id)) throw new Refusal(404, 'The account does not exist.')
    const { generation } = agent.connections.get(body.connection_id) ?? { generation: 1 }
    if (generation !== body.generation) throw new Refusal(409, 'This account changed. Reload it and try again.')
    agent.connections.set(body.connection_id, { enabled: body.enabled, generation: generation + 1 })
    return json({})
  })

  api.get(`${organizationPath}/agent_integrations`, (c) => {
    const query = readQuery(c, { cursor: optionalText, enableable: optionalText, limit: optionalText })
    organizationOf(service, c)
    const { items, next } = pageOf(connections, query.cursor, Number(query.limit ?? pageSize))
    return json({
      connections: items.map((connection) => ({ ...connection, sharing_status: 'team', team_sharing_enabled: true })),
      catalog,
      account_counts: counts('active'),
      connected_counts: counts('active'),
      pending_counts: counts('pending'),
      can_manage: true,
      pagination: { next },
    })
  })
}
