import { z } from 'zod'
import { modelChoices } from './demo/models.ts'
import { type Api, type Call, done, json, optionalText, orletPath, readBody, readQuery, Refusal, text } from './http.ts'
import { agentOf, type Service, userOf } from './service.ts'
import { type Agent, newId } from './workspace.ts'

type Provider = 'anthropic' | 'openai' | 'xai'

interface Account {
  readonly id: string
  readonly provider: Provider
  label: string
  readonly email: string | null
  saved: boolean
}

interface Login {
  readonly id: string
  readonly provider: Provider
  status: 'waiting' | 'finished' | 'cancelled'
  /** The person has answered, and the provider is asked. */
  isPending: boolean
}

interface Selection {
  readonly provider: string
  readonly model: string
  readonly profile_id: string | null
  readonly reasoning: string | null
}

interface Plan {
  version: number
  selection: Selection | null
  /** A change that the next read shows. */
  awaited: Selection | 'platform' | null
  login: Login | null
}

const efforts = ['low', 'medium', 'high', 'xhigh']
const planModels = [
  { id: 'claude-sonnet', name: 'Claude Sonnet 4.5', provider: 'anthropic' },
  { id: 'claude-opus', name: 'Claude Opus 4.5', provider: 'anthropic' },
  { id: 'gpt-5', name: 'GPT-5', provider: 'openai' },
  { id: 'gpt-5.2', name: 'GPT-5.2', provider: 'openai' },
  { id: 'grok-4', name: 'Grok 4', provider: 'xai' },
].map((model) => ({ ...model, reasoning: efforts, default_reasoning: 'medium' }))

const accountsPath = '/api/v1/model_subscription_accounts'
const methods = [{ id: 'openai/openai-device-code' }, { id: 'xai/xai-device-code' }, { id: 'anthropic/setup-token' }]

/** The personal plans of the people, and which agents answer on them. */
export function addPlanRoutes(api: Api, service: Service): void {
  const accounts = new Map<string, Account[]>()
  const plans = new WeakMap<Agent, Plan>()

  const accountsOf = (c: Call): Account[] => {
    const { id } = userOf(service, c)
    const known = accounts.get(id) ?? [
      {
        id: 'model_subscription_account_ada',
        provider: 'anthropic',
        label: 'Ada’s plan',
        email: 'ada@tern.example',
        saved: true,
      },
    ]
    accounts.set(id, known)
    return known
  }
  const planOf = (agent: Agent): Plan => {
    const known: Plan = plans.get(agent) ?? { version: 1, selection: null, awaited: null, login: null }
    plans.set(agent, known)
    return known
  }

  const state = (c: Call, agent: Agent) => {
    const plan = planOf(agent)
    const available = agent.visibility === 'private' && agent.canManage
    const profiles = available ? accountsOf(c) : []
    const ready = [...new Set(profiles.map(({ provider }) => provider))]
    return json({
      available,
      reason: available ? null : agent.canManage ? 'shared' : 'not_owner',
      can_make_private: !available && agent.canManage,
      profiles: profiles.map((account) => ({ ...account, usable: true, can_disconnect: true })),
      selection: plan.selection,
      selection_ready: plan.awaited === null,
      models: planModels.filter(({ provider }) => ready.includes(provider as Provider)),
      defaults: {},
      ready_providers: ready,
      methods,
      login: plan.login && loginRecord(plan.login),
      version: plan.version,
      sharing_version: agent.sharingVersion,
    })
  }

  /** What was under way has happened by the time of the next read. */
  const advance = (c: Call, agent: Agent) => {
    const plan = planOf(agent)
    if (plan.awaited) {
      plan.selection = plan.awaited === 'platform' ? null : plan.awaited
      plan.awaited = null
      plan.version += 1
      const model = planModels.find(({ id }) => id === plan.selection?.model)
      agent.model = model
        ? {
            provider: model.provider,
            model: model.id,
            label: model.name,
            reasoning: plan.selection!.reasoning ?? 'medium',
            billing: 'subscription',
          }
        : { ...modelChoices[0]!, reasoning: 'medium', billing: 'platform' }
    }
    if (plan.login?.isPending) {
      plan.login.isPending = false
      plan.login.status = 'finished'
      accountsOf(c).push({
        id: newId('model_subscription_account'),
        provider: plan.login.provider,
        label: 'ada@home.example',
        email: 'ada@home.example',
        saved: false,
      })
    }
  }

  const signIn = async (plan: Plan, action: SignInAction) => {
    if (action.action_name === 'start') {
      const provider = action.method.split('/')[0] as Provider
      plan.login = { id: newId('login'), provider, status: 'waiting', isPending: false }
    } else if (plan.login?.id !== action.login_id) throw new Refusal(409, 'This sign-in has ended.')
    else if (action.action_name === 'cancel') plan.login.status = 'cancelled'
    else plan.login.isPending = true
  }

  api.get(`${orletPath}/subscriptions`, (c) => {
    readQuery(c, { refresh_provider: optionalText })
    const agent = agentOf(service, c)
    advance(c, agent)
    return state(c, agent)
  })

  api.post(`${orletPath}/subscriptions`, async (c) => {
    const agent = agentOf(service, c)
    const action = await readAction(c)
    const plan = planOf(agent)
    if (!agent.canManage) throw new Refusal(403, 'Only the owner of this agent can do that.')
    switch (action.action_name) {
      case 'select': {
        const account = accountsOf(c).find(({ provider }) => provider === action.provider)
        if (!account) throw new Refusal(422, 'Connect this plan first.')
        if (String(action.version) !== String(plan.version))
          throw new Refusal(409, 'This plan changed. Refresh and try again.', { code: 'stale_version' })
        plan.awaited = {
          provider: action.provider,
          model: action.model,
          profile_id: action.profile_id ?? account.id,
          reasoning: action.reasoning ?? 'medium',
        }
        return json({ pending: true, profile_id: plan.awaited.profile_id })
      }
      case 'platform':
        plan.awaited = 'platform'
        return json({ pending: true })
      case 'reconnect':
        if (!plan.selection) throw new Refusal(422, 'No personal plan is connected to this agent.')
        break
      case 'disconnect': {
        const list = accountsOf(c)
        list.splice(
          list.findIndex(({ id }) => id === action.profile_id),
          1,
        )
        break
      }
      default:
        await signIn(plan, action)
    }
    return state(c, agent)
  })

  const agentsOf = (c: Call) => {
    const { organizationIds } = userOf(service, c)
    return service.workspace.organizations
      .filter(({ id }) => organizationIds.includes(id))
      .flatMap(({ name, agents }) => agents.map((agent) => ({ agent, organization: name })))
  }

  api.get(accountsPath, (c) => {
    const agents = agentsOf(c)
    return json({
      accounts: accountsOf(c)
        .filter(({ saved }) => saved)
        .map((account) => ({
          ...account,
          usable: true,
          agents: agents
            .filter(({ agent }) => planOf(agent).selection?.profile_id === account.id)
            .map(({ agent, organization }) => ({ id: agent.id, name: agent.name, organization })),
        })),
      connection_agent: agents.map(({ agent }) => ({ id: agent.id })).find(({ id }) => id === 'agent_moss') ?? null,
    })
  })

  api.post(accountsPath, async (c) => {
    const body = await readBody(c, {
      action_name: z.enum(['claude', 'import']),
      token: optionalText,
      label: optionalText,
      agent_id: optionalText,
      profile_id: optionalText,
    })
    const list = accountsOf(c)
    if (body.action_name === 'import') {
      const account = list.find(({ id }) => id === body.profile_id)
      if (!account) throw new Refusal(404, 'This account does not exist.')
      account.saved = true
      return json(account)
    }
    if (!body.token || body.token === 'wrong')
      throw new Refusal(422, 'This token is not valid.', { errors: { token: ['This token is not valid.'] } })
    const account: Account = {
      id: newId('model_subscription_account'),
      provider: 'anthropic',
      label: body.label || 'Claude',
      email: null,
      saved: true,
    }
    list.push(account)
    return json(account)
  })

  const accountOf = (c: Call) => {
    const account = accountsOf(c).find(({ id }) => id === c.req.param('account'))
    if (!account) throw new Refusal(404, 'This account does not exist.')
    return account
  }

  api.patch(`${accountsPath}/:account`, async (c) => {
    const { label } = await readBody(c, { label: text.min(1).max(160) })
    const account = accountOf(c)
    account.label = label
    return json(account)
  })

  api.delete(`${accountsPath}/:account`, (c) => {
    const list = accountsOf(c)
    list.splice(list.indexOf(accountOf(c)), 1)
    return done()
  })

  const connectionAgent = (c: Call) => {
    const found = agentsOf(c).find(({ agent }) => agent.id === c.req.param('agent'))
    if (!found) throw new Refusal(404, 'The agent does not exist.')
    return found.agent
  }

  api.get(`${accountsPath}/connection/:agent`, (c) => {
    const agent = connectionAgent(c)
    advance(c, agent)
    return state(c, agent)
  })

  api.post(`${accountsPath}/connection/:agent`, async (c) => {
    const agent = connectionAgent(c)
    const action = await readAction(c)
    if (action.action_name !== 'start' && action.action_name !== 'answer' && action.action_name !== 'cancel')
      throw new Refusal(422, 'Only a sign-in is possible here.')
    await signIn(planOf(agent), action)
    return state(c, agent)
  })
}

const signInAction = z.discriminatedUnion('action_name', [
  z.strictObject({ action_name: z.literal('start'), method: text }),
  z.strictObject({ action_name: z.literal('answer'), login_id: text, step_id: text, value: z.unknown().optional() }),
  z.strictObject({ action_name: z.literal('cancel'), login_id: text }),
])
type SignInAction = z.infer<typeof signInAction>

const version = z.union([text, z.number()])
const action = z.union([
  z.strictObject({
    action_name: z.literal('select'),
    provider: text,
    model: text,
    profile_id: text.nullish(),
    reasoning: text.nullish(),
    version,
  }),
  z.strictObject({ action_name: z.literal('platform'), version }),
  z.strictObject({ action_name: z.literal('reconnect') }),
  z.strictObject({ action_name: z.literal('disconnect'), provider: text, profile_id: text }),
  signInAction,
])

async function readAction(c: Call): Promise<z.infer<typeof action>> {
  const result = action.safeParse(await c.req.json())
  if (!result.success) throw new Refusal(422, 'The action is malformed.')
  return result.data
}

const loginRecord = ({ id, provider, status, isPending }: Login) => ({
  id,
  done: status !== 'waiting',
  status,
  pending: isPending,
  error: null,
  step: {
    id: 'device-code',
    type: 'confirm',
    title: 'Approve the sign-in',
    message: 'Open the page of the provider and enter the code.',
    device_code: 'TERN-4821',
    external_url: `https://${provider}.example/device`,
    sensitive: false,
    options: [],
  },
})
