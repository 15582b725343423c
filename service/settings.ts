import { z } from 'zod'
import { repositoryChoices } from './demo/panels.ts'
import { modelChoices } from './demo/models.ts'
import { type Api, type Call, json, optionalText, orletPath, readBody, readQuery, Refusal, text } from './http.ts'
import { agentOf, type Service } from './service.ts'
import type { Agent } from './workspace.ts'

const stale = () => new Refusal(409, 'These settings changed. Reload them and try again.', { code: 'stale_version' })

export function addSettingsRoutes(api: Api, service: Service): void {
  const managed = (c: Call): Agent => {
    const agent = agentOf(service, c)
    if (!agent.canManage) throw new Refusal(403, 'Only a manager of this agent can do that.')
    return agent
  }

  const settings = (agent: Agent) =>
    json({ version: String(agent.settingsVersion), can_manage: agent.canManage, instructions: agent.instructions })

  api.get(`${orletPath}/settings`, (c) => settings(agentOf(service, c)))
  api.patch(`${orletPath}/settings`, async (c) => {
    const { expected_version, instructions } = await readBody(c, { expected_version: text, instructions: text })
    const agent = managed(c)
    if (expected_version !== String(agent.settingsVersion)) throw stale()
    agent.instructions = instructions
    agent.settingsVersion += 1
    return settings(agent)
  })

  api.patch(`${orletPath}/model`, async (c) => {
    const body = await readBody(c, { provider: text, model: text, reasoning: text.nullish() })
    const choice = modelChoices.find(({ provider, model }) => provider === body.provider && model === body.model)
    if (!choice) throw new Refusal(422, 'This model is not available.')
    const { provider, model, label } = choice
    const agent = managed(c)
    agent.model = { provider, model, label, reasoning: body.reasoning ?? null, billing: 'platform' }
    return json({ default_model: agent.model })
  })

  const skills = (agent: Agent) =>
    json({ can_manage: agent.canManage, version: String(agent.skillsVersion), skills: agent.skills })

  api.get(`${orletPath}/skills`, (c) => skills(agentOf(service, c)))
  api.post(`${orletPath}/skills`, async (c) => {
    const { name, enabled, version } = await readBody(c, { name: text, enabled: z.boolean(), version: text })
    const agent = managed(c)
    if (version !== String(agent.skillsVersion)) throw stale()
    const skill = agent.skills.find((one) => one.name === name)
    if (!skill?.can_configure) throw new Refusal(422, 'This skill cannot be changed.')
    skill.enabled = enabled
    agent.skillsVersion += 1
    return skills(agent)
  })

  const repositories = (agent: Agent, search = '') => {
    const choices = repositoryChoices.filter(({ name }) => name.includes(search.toLowerCase()))
    return json({
      version: String(agent.repositoriesVersion),
      can_manage: agent.canManage,
      work_repositories: agent.workRepositories,
      repository_choices: choices,
      repository_choices_truncated: false,
      repository_choices_error: null,
      environments: Object.fromEntries(choices.map(({ id }) => [id, { can_check_branch: true }])),
    })
  }

  api.get(`${orletPath}/repositories`, (c) => repositories(agentOf(service, c), readQuery(c, { q: optionalText }).q))
  api.put(`${orletPath}/repositories`, async (c) => {
    const body = await readBody(c, {
      expected_version: text,
      work_repositories: z.array(z.strictObject({ repository_id: text })).max(20),
    })
    const agent = managed(c)
    if (body.expected_version !== String(agent.repositoriesVersion)) throw stale()
    agent.workRepositories = body.work_repositories
    agent.repositoriesVersion += 1
    return repositories(agent)
  })
}
