import { z } from 'zod'
import { type Api, type Call, json, organizationPath, orletPath, readBody, Refusal, text } from './http.ts'
import { agentOf, organizationOf, type Service } from './service.ts'
import { type Agent, createConversation, newId } from './workspace.ts'

interface MachineIntegration {
  readonly id: string
  readonly name: string
  readonly provider: string
  readonly enabled: boolean
  readonly configuration: object
}

interface ComputerSettings {
  profile: string
  memoryMb: number
  runtimeVersion: number
  /** A new Mac is ready after so many more reads. */
  readsUntilReady: number
  environmentVersion: number
  variables: { name: string; setup_only: boolean }[]
  integrationId: string | null
  generation: number
}

const stale = () => new Refusal(409, 'These settings changed. Reload them and try again.', { code: 'stale_version' })
const reserved = new Set(['PATH', 'HOME', 'QUILLMAR_TOKEN'])

/** The computer on which an agent works: its size, its variables, and whose machine it is. */
export function addComputerSettingsRoutes(api: Api, service: Service): void {
  const computers = new WeakMap<Agent, ComputerSettings>()
  const integrations = new Map<string, MachineIntegration[]>()

  const computerOf = (agent: Agent): ComputerSettings => {
    const known = computers.get(agent) ?? {
      profile: 'development',
      memoryMb: 8192,
      runtimeVersion: 1,
      readsUntilReady: 0,
      environmentVersion: 1,
      variables: [
        { name: 'FARES_API_KEY', setup_only: false },
        { name: 'NPM_TOKEN', setup_only: true },
      ],
      integrationId: null,
      generation: 1,
    }
    computers.set(agent, known)
    return known
  }

  const managed = (c: Call): Agent => {
    const agent = agentOf(service, c)
    if (!agent.canManage) throw new Refusal(403, 'Only a manager of this agent can do that.')
    return agent
  }

  const runtime = (agent: Agent) => {
    const computer = computerOf(agent)
    return json({
      profile: computer.profile,
      memory_mb: computer.memoryMb,
      version: computer.runtimeVersion,
      state: computer.readsUntilReady > 0 ? 'preparing' : 'ready',
      provider: computer.integrationId === null ? 'quillmar' : 'namespace',
      available_profiles: computer.integrationId === null ? ['development', 'desktop'] : ['macos'],
      can_manage: agent.canManage,
      can_reset: agent.canManage,
    })
  }

  api.get(`${orletPath}/runtime`, (c) => {
    const agent = agentOf(service, c)
    const computer = computerOf(agent)
    if (computer.readsUntilReady > 0) computer.readsUntilReady -= 1
    return runtime(agent)
  })

  api.patch(`${orletPath}/runtime`, async (c) => {
    const body = await readBody(c, {
      expected_version: z.number(),
      memory_mb: z.number(),
      profile: text.optional(),
      acknowledge_reset: z.literal(true),
    })
    const agent = managed(c)
    const computer = computerOf(agent)
    if (body.expected_version !== computer.runtimeVersion) throw stale()
    computer.memoryMb = body.memory_mb
    computer.profile = body.profile ?? computer.profile
    computer.runtimeVersion += 1
    return runtime(agent)
  })

  api.post(`${orletPath}/runtime/reset`, async (c) => {
    const body = await readBody(c, { expected_version: z.number(), acknowledge_data_loss: z.literal(true) })
    const agent = managed(c)
    const computer = computerOf(agent)
    if (body.expected_version !== computer.runtimeVersion) throw stale()
    Object.assign(computer, { profile: 'development', memoryMb: 4096, runtimeVersion: computer.runtimeVersion + 1 })
    return runtime(agent)
  })

  const environment = (agent: Agent) => {
    const { environmentVersion, variables } = computerOf(agent)
    return json({ version: environmentVersion, variables })
  }

  api.get(`${orletPath}/environment`, (c) => environment(managed(c)))

  api.patch(`${orletPath}/environment`, async (c) => {
    const body = await readBody(c, {
      expected_version: z.number(),
      name: text,
      value: text.nullish(),
      setup_only: z.boolean().optional(),
    })
    const agent = managed(c)
    const computer = computerOf(agent)
    if (body.expected_version !== computer.environmentVersion) throw stale()
    if (!/^[A-Z_][A-Z0-9_]*$/.test(body.name) || reserved.has(body.name))
      throw new Refusal(422, 'This variable cannot be saved.', {
        errors: { name: [reserved.has(body.name) ? 'This name is reserved.' : 'Use uppercase letters and numbers.'] },
      })
    const known = computer.variables.find(({ name }) => name === body.name)
    if (body.value === null) computer.variables = computer.variables.filter((variable) => variable !== known)
    else if (!known) computer.variables.push({ name: body.name, setup_only: body.setup_only ?? false })
    else known.setup_only = body.setup_only ?? known.setup_only
    computer.environmentVersion += 1
    return environment(agent)
  })

  const machine = (c: Call, agent: Agent) => {
    const computer = computerOf(agent)
    return json({
      can_manage: agent.canManage,
      selection: {
        integration_id: computer.integrationId,
        generation: computer.generation,
        remote_id: computer.integrationId === null ? null : `devbox-${agent.slug}`,
        workspace_key: `${agent.slug}-${computer.generation}`,
        status: 'ready',
      },
      integrations: integrations.get(organizationOf(service, c).id) ?? [],
    })
  }

  api.get(`${orletPath}/sandbox`, (c) => machine(c, agentOf(service, c)))

  api.put(`${orletPath}/sandbox`, async (c) => {
    const body = await readBody(c, { integration_id: text.nullable(), expected_generation: z.number() })
    const agent = managed(c)
    const computer = computerOf(agent)
    if (body.expected_generation !== computer.generation) throw stale()
    const isMac = body.integration_id !== null
    Object.assign(computer, {
      integrationId: body.integration_id,
      generation: computer.generation + 1,
      profile: isMac ? 'macos' : 'development',
      memoryMb: isMac ? 14_336 : 8192,
      readsUntilReady: isMac ? 2 : 0,
    })
    return machine(c, agent)
  })

  api.post(`${organizationPath}/sandbox_integrations`, async (c) => {
    const body = await readBody(c, {
      name: text,
      provider: z.literal('namespace'),
      credentials: z.strictObject({ api_key: text.min(1) }),
      configuration: z.strictObject({}),
    })
    const organization = organizationOf(service, c)
    const { name, provider, configuration } = body
    const integration = { id: newId('sandbox_integration'), name, provider, configuration, enabled: true }
    integrations.set(organization.id, [...(integrations.get(organization.id) ?? []), integration])
    return json(integration, 201)
  })

  api.post(`${orletPath}/repositories/:repository/environment`, async (c) => {
    const { branch = '' } = await readBody(c, { branch: text.optional() })
    const agent = managed(c)
    if (branch === 'missing') throw new Refusal(422, 'There is no branch of this name.')
    const id = newId('conversation')
    agent.conversations.set(id, createConversation(id, `Check setup on ${branch || 'the default branch'}`, 'main'))
    return json({ environment: { setup: { branch, conversation_id: id } } })
  })
}
