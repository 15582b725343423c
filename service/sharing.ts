import { z } from 'zod'
import { agentDetail, sharingOf } from './agent-records.ts'
import { agentPath, type Api, type Call, done, json, optionalText, readBody, readQuery, Refusal, text } from './http.ts'
import { agentOf, organizationOf, type Service } from './service.ts'
import type { Agent } from './workspace.ts'

const colleagues = [
  'Bo Lind',
  'Carla Ruiz',
  'Dmitri Volkov',
  'Emeka Obi',
  'Freja Holm',
  'Goran Ilić',
  'Hana Sato',
  'Ivo Marek',
  'Jana Novak',
].map((name) => ({ id: `user_${name.split(' ')[0]!.toLowerCase()}`, name }))

const defaultPermissions = () => [
  { id: 'write_permission_1', tool: 'github.create_issue', account: 'tern', in_effect: true, granted_by: 'Ada Holm' },
  { id: 'write_permission_2', tool: 'gmail.send', account: 'office@tern.example', in_effect: false, granted_by: null },
]

/** Who may use an agent, and what it may do without asking. */
export function addSharingRoutes(api: Api, service: Service): void {
  const permissions = new WeakMap<Agent, ReturnType<typeof defaultPermissions>>()
  const permissionsOf = (agent: Agent) => {
    const known = permissions.get(agent) ?? defaultPermissions()
    permissions.set(agent, known)
    return known
  }

  const managed = (c: Call): Agent => {
    const agent = agentOf(service, c)
    if (!agent.canManage) throw new Refusal(403, 'Only a manager of this agent can do that.')
    return agent
  }

  api.patch(`${agentPath}/sharing`, async (c) => {
    const body = await readBody(c, {
      expected_version: z.number(),
      visibility: z.enum(['private', 'organization']),
      revoke_access: z.boolean().optional(),
      keep_connections: z.array(z.strictObject({ id: text, generation: z.number() })).optional(),
      team_role: z.enum(['collaborator', 'manager']).optional(),
    })
    const agent = managed(c)
    if (body.expected_version !== agent.sharingVersion)
      throw new Refusal(409, 'Somebody else changed who can use this agent.', { code: 'stale_version' })
    agent.visibility = body.visibility
    const sharing = sharingOf(agent)
    if (body.team_role) sharing.teamRole = body.team_role
    if (body.revoke_access) sharing.managers = []
    agent.sharingVersion += 1
    return json({ agent: agentDetail(agent) })
  })

  api.get(`${agentPath}/sharing/review`, (c) => {
    const agent = managed(c)
    const used = organizationOf(service, c).appAccounts.filter(({ id }) => agent.connections.get(id)?.enabled)
    return json({
      accounts: used.map(({ id, name, toolkit }, index) => ({
        id,
        name,
        toolkit,
        generation: agent.connections.get(id)!.generation,
        keepable_on_share: index !== 1,
        sharing_status: index === 1 ? 'private' : 'team',
      })),
      team_accounts_only: false,
    })
  })

  api.get(`${agentPath}/manager_choices`, (c) => {
    const search = (readQuery(c, { q: optionalText }).q ?? '').toLowerCase()
    const { managers } = sharingOf(agentOf(service, c))
    const found = colleagues.filter(
      ({ id, name }) => name.toLowerCase().includes(search) && !managers.some((manager) => manager.id === id),
    )
    return json({ items: found.slice(0, 5), has_more: found.length > 5 })
  })

  api.post(`${agentPath}/managers`, async (c) => {
    const { user_id } = await readBody(c, { user_id: text })
    const agent = managed(c)
    const colleague = colleagues.find(({ id }) => id === user_id)
    if (!colleague) throw new Refusal(422, 'This person is not in your team.')
    const sharing = sharingOf(agent)
    sharing.managers = [...sharing.managers.filter(({ id }) => id !== user_id), colleague]
    return json({ agent: agentDetail(agent) })
  })

  api.delete(`${agentPath}/managers/:user`, (c) => {
    const sharing = sharingOf(managed(c))
    sharing.managers = sharing.managers.filter(({ id }) => id !== c.req.param('user'))
    return done()
  })

  api.get(`${agentPath}/write_permissions`, (c) => json({ items: permissionsOf(managed(c)) }))

  api.delete(`${agentPath}/write_permissions/:permission`, (c) => {
    const agent = managed(c)
    permissions.set(
      agent,
      permissionsOf(agent).filter(({ id }) => id !== c.req.param('permission')),
    )
    return done()
  })
}
