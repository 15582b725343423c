import { z } from 'zod'
import { authorizationUrl } from './authorization-page.ts'
import {
  type Api,
  type Call,
  done,
  idempotencyKey,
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
import { emailRecord } from './email.ts'
import { agentOf, organizationOf, type Service, userOf } from './service.ts'
import { slackRecord } from './slack.ts'
import { type Agent, type AppAccount, newId, type Organization, type User } from './workspace.ts'

const pageSize = 50

const authModes = ['API_KEY', 'DCR_OAUTH', 'NO_AUTH'] as const

/** The accounts that a person may see: those of the team, and their own. */
const visibleTo = (user: User, { appAccounts }: Organization): AppAccount[] =>
  appAccounts.filter(({ ownership, owner }) => ownership === 'organization' || owner.id === user.id)

const mayManage = (user: User, organization: Organization, { ownership, owner }: AppAccount): boolean =>
  ownership === 'personal' ? owner.id === user.id : organization.admins.has(user.id)

function accountRecord(account: AppAccount, user: User, organization: Organization) {
  const { id, toolkit, name, status, ownership, owner, label, paused, signIn } = account
  const isManaged = mayManage(user, organization, account)
  return {
    id,
    toolkit,
    name,
    status,
    ownership,
    connected_by_you: owner.id === user.id,
    connected_by: owner.name,
    provider_identity: { status: label ? 'verified' : 'unverified', account_label: label, workspace_label: null },
    provider_disabled_reason: null,
    slack_as_you: false,
    can_enable: status === 'active' && !paused,
    can_sync: status === 'pending' || signIn !== null,
    can_reconnect: isManaged,
    can_delete: isManaged,
    can_disconnect: isManaged,
  }
}

function accessOf(agent: Agent, account: AppAccount) {
  const { enabled, generation } = agent.connections.get(account.id) ?? { enabled: false, generation: 1 }
  if (account.paused) return { enabled: false, generation, access: 'paused' }
  if (agent.visibility === 'private' && account.ownership === 'personal')
    return { enabled: true, generation, access: 'automatic' }
  return { enabled, generation, access: enabled ? 'on' : 'off' }
}

const countsOf = (accounts: readonly AppAccount[]) =>
  Object.fromEntries([...Map.groupBy(accounts, ({ toolkit }) => toolkit)].map(([key, list]) => [key, list.length]))

const countMembers = (accounts: readonly AppAccount[]) => ({
  account_counts: countsOf(accounts),
  connected_counts: countsOf(accounts.filter(({ status }) => status === 'active')),
  pending_counts: countsOf(accounts.filter(({ status }) => status === 'pending')),
})

export function addIntegrationRoutes(api: Api, service: Service): void {
  api.get(`${orletPath}/integrations`, (c) => {
    const query = readQuery(c, { catalog_q: optionalText, cursor: optionalText })
    const agent = agentOf(service, c)
    const organization = organizationOf(service, c)
    const user = userOf(service, c)
    const accounts = visibleTo(user, organization)
    const { items, next } = pageOf(accounts, query.cursor, pageSize)
    const search = (query.catalog_q ?? '').toLowerCase()
    const isAdmin = organization.admins.has(user.id)
    return json({
      connections: items.map((account) => ({
        ...accountRecord(account, user, organization),
        ...accessOf(agent, account),
      })),
      catalog: organization.appCatalog.filter(({ name }) => name.toLowerCase().includes(search)),
      pagination: { next },
      can_manage: agent.canManage,
      private_agent: agent.visibility === 'private',
      connect_as: agent.visibility === 'private' || !isAdmin ? 'personal' : 'organization',
      connect_as_by_toolkit: {},
      added_toolkits: [...new Set(accounts.map(({ toolkit }) => toolkit))],
      accounts_path: `/${organization.slug}/settings/integrations`,
      slack: slackRecord(agent, c),
      email: emailRecord(agent),
      ...countMembers(accounts),
    })
  })

  api.post(`${orletPath}/integrations`, async (c) => {
    const body = await readBody(c, { connection_id: text, enabled: z.boolean(), generation: z.number() })
    const agent = agentOf(service, c)
    if (!organizationOf(service, c).appAccounts.some(({ id }) => id === body.connection_id))
      throw new Refusal(404, 'The account does not exist.')
    const { generation } = agent.connections.get(body.connection_id) ?? { generation: 1 }
    if (generation !== body.generation) throw new Refusal(409, 'This account changed. Reload it and try again.')
    agent.connections.set(body.connection_id, { enabled: body.enabled, generation: generation + 1 })
    return json({})
  })

  api.get(`${organizationPath}/agent_integrations`, (c) => {
    const query = readQuery(c, { cursor: optionalText, enableable: optionalText, limit: optionalText })
    const organization = organizationOf(service, c)
    const user = userOf(service, c)
    const accounts = visibleTo(user, organization)
    const offered = query.enableable
      ? accounts.filter(({ status, paused }) => status === 'active' && !paused)
      : accounts
    const { items, next } = pageOf(offered, query.cursor, Number(query.limit ?? pageSize))
    return json({
      connections: items.map((account) => ({
        ...accountRecord(account, user, organization),
        sharing_status: account.ownership === 'personal' ? 'personal' : account.paused ? 'paused' : 'team',
        team_sharing_enabled: !account.paused,
      })),
      catalog: query.cursor ? [] : organization.appCatalog,
      can_manage: organization.admins.has(user.id),
      pagination: { next },
      ...countMembers(accounts),
    })
  })

  addAccountRoutes(api, service, 'agent_integrations')
  addAccountRoutes(api, service, 'agent_connections')

  /** Only successes are remembered, so that a mended form can be sent again. */
  const made = new Map<string, AppAccount>()
  api.post(`${organizationPath}/agent_integrations/custom_mcp`, async (c) => {
    const key = idempotencyKey(c)
    const body = await readBody(c, {
      name: text,
      url: text,
      auth_mode: z.enum(authModes),
      discovery_url: optionalText,
    })
    const organization = organizationOf(service, c)
    const user = userOf(service, c)
    if (!organization.admins.has(user.id)) throw new Refusal(403, 'Only an admin can add MCP servers.')
    if (URL.parse(body.url)?.protocol !== 'https:')
      throw new Refusal(422, 'The server could not be added.', {
        errors: { url: ['Server URL must begin with https://'] },
      })
    const account =
      made.get(key) ?? createAccount(organization, user, `mcp_${newId('server')}`, body.name, 'organization')
    made.set(key, account)
    return json({ connection: accountRecord(account, user, organization) })
  })
}

function createAccount(
  organization: Organization,
  user: User,
  toolkit: string,
  name: string,
  ownership: AppAccount['ownership'],
): AppAccount {
  const account: AppAccount = {
    id: newId('agent_connection'),
    toolkit,
    name,
    status: 'pending',
    ownership,
    owner: { id: user.id, name: user.name },
    label: null,
    paused: false,
    signIn: null,
  }
  organization.appAccounts.push(account)
  return account
}

function addAccountRoutes(api: Api, service: Service, base: 'agent_integrations' | 'agent_connections'): void {
  const ownership = base === 'agent_connections' ? 'personal' : 'organization'
  const path = `${organizationPath}/${base}`

  const managed = (c: Call) => {
    const organization = organizationOf(service, c)
    const user = userOf(service, c)
    const account = organization.appAccounts.find(({ id }) => id === c.req.param('account'))
    if (!account) throw new Refusal(404, 'The account does not exist.')
    if (!mayManage(user, organization, account)) throw new Refusal(403, 'Only an admin can change this account.')
    return { organization, user, account }
  }

  api.post(path, async (c) => {
    const { toolkit, name } = await readBody(c, { toolkit: text, name: text })
    const organization = organizationOf(service, c)
    const user = userOf(service, c)
    if (ownership === 'organization' && !organization.admins.has(user.id))
      throw new Refusal(403, 'Only an admin can connect apps for the organization.')
    return json({
      connection: accountRecord(createAccount(organization, user, toolkit, name, ownership), user, organization),
    })
  })

  api.post(`${path}/:account/authorize`, async (c) => {
    const body = await readBody(c, { callback: optionalText, enable_for_agent: optionalText })
    const { organization, account } = managed(c)
    if (account.status !== 'active') account.status = 'pending'
    account.signIn = null
    const agent = organization.agents.find(({ id }) => id === body.enable_for_agent)
    const redirect = authorizationUrl(service, c, {
      title: `Let ${organization.name} use your ${account.name} account?`,
      finish(isAllowed) {
        account.signIn = isAllowed ? 'allowed' : 'failed'
        if (isAllowed && agent) agent.connections.set(account.id, { enabled: true, generation: 2 })
      },
    })
    return json({ redirect_url: redirect })
  })

  api.post(`${path}/:account/sync`, (c) => {
    const { organization, user, account } = managed(c)
    if (account.signIn === 'allowed') {
      account.status = 'active'
      account.label ??= user.email
    } else if (account.signIn === 'failed') account.status = 'error'
    account.signIn = null
    return json({ connection: accountRecord(account, user, organization) })
  })

  api.delete(`${path}/:account`, (c) => {
    const { organization, account } = managed(c)
    organization.appAccounts = organization.appAccounts.filter((other) => other !== account)
    return done()
  })
}
