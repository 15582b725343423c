import { commands } from './demo/commands.ts'
import { type Api, json, optionalText, orletPath, readBody, readQuery, Refusal, text } from './http.ts'
import { agentOf, conversationOf, organizationOf, type Service } from './service.ts'
import { newId } from './workspace.ts'

export function addComposerDataRoutes(api: Api, service: Service): void {
  api.get(`${orletPath}/commands`, (c) => {
    const { conversation_id } = readQuery(c, { conversation_id: text })
    conversationOf(agentOf(service, c), conversation_id)
    return json({ commands })
  })

  api.get(`${orletPath}/teammates`, (c) => {
    const query = (readQuery(c, { q: optionalText }).q ?? '').toLowerCase()
    const asked = agentOf(service, c)
    const matches = (...names: string[]) => names.some((name) => name.toLowerCase().includes(query))
    const browsers = [
      { name: 'my-browser', label: 'My browser', description: 'The browser on your computer' },
      { name: 'browser-remote', label: `${asked.name}’s browser`, description: 'The browser in the cloud' },
    ]
    const integrations = [
      { slug: 'github', name: 'GitHub', description: 'Repositories and pull requests', toolkit: 'github' },
      { slug: 'stripe', name: 'Stripe', description: 'Payments and refunds', toolkit: 'stripe' },
    ]
    return json({
      browsers: browsers.filter(({ name, label }) => matches(name, label)),
      agents: organizationOf(service, c)
        .agents.filter((agent) => agent !== asked && !agent.revoked && matches(agent.name, agent.slug))
        .slice(0, 50)
        .map(({ id, name, slug, avatar, persona }) => ({ id, name, slug, avatar, persona })),
      integrations: integrations.filter(({ slug, name }) => matches(slug, name)),
    })
  })

  for (const kind of ['transcription_session', 'call_session'])
    api.post(`${orletPath}/${kind}`, async (c) => {
      await readBody(c, {})
      agentOf(service, c)
      return json({ value: newId('voice') })
    })

  api.get(`${orletPath}/usage`, (c) => {
    const { conversation_id } = readQuery(c, { conversation_id: text })
    const { messages } = conversationOf(agentOf(service, c), conversation_id)
    const written = (role: string) =>
      messages.filter((message) => message.role === role).reduce((sum, message) => sum + message.text.length, 0)
    const session = {
      input_tokens: written('user') * 40,
      output_tokens: Math.ceil(written('assistant') / 4),
      cache_read_tokens: written('user') * 900,
      cache_write_tokens: written('user') * 12,
    }
    return json({
      subscription: { provider_name: null, plan: null, status: 'not_connected', windows: [], updated_at: null },
      session: {
        status: 'available',
        partial: false,
        ...session,
        models: [{ provider: 'anthropic', model: 'sonnet', ...session }],
      },
    })
  })

  api.get(`${orletPath}/debug`, (c) => {
    const { conversation_id } = readQuery(c, { conversation_id: text })
    const agent = agentOf(service, c)
    const generatedAt = new Date().toISOString()
    const runs = [...conversationOf(agent, conversation_id).runs.values()].slice(-3)
    return json({
      generated_at: generatedAt,
      events: runs.map(({ run_id, status }) => ({ type: 'run_ended', run_id, status, occurred_at: generatedAt })),
      session: { model: agent.model.label, diagnostics: { contextUsedTokens: 48_200, contextWindowTokens: 200_000 } },
      runtime: { observed_state: 'running', native_ready: agent.gateway === 'ready' },
    })
  })

  api.get('/api/v1/agent_web_previews', (c) => {
    const { token } = readQuery(c, { token: text })
    if (!token) throw new Refusal(404, 'The preview does not exist.')
    return json({ title: token.replaceAll('-', ' ') })
  })
}
