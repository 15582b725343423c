import type { BridgedRequest } from '#bridge/records.ts'

type Method = BridgedRequest['method']
type Row = readonly [path: string, methods: readonly Method[]]

export const bridgedMethods: readonly Method[] = ['GET', 'POST', 'PATCH', 'PUT', 'DELETE']

const id = '[A-Za-z0-9_-]+'
const id200 = '[A-Za-z0-9_-]{1,200}'
const segment = '[^/]+'
const device = `/devices/device_registration_${id}`
const shortDevice = `/devices/device_registration_${id200}`
const deviceActions =
  'rename|revoke|project_visibility|control_delivery_policy|control_spawn_policy|user_browser_access|scheduled_check_ins|retry_control'

/** What the page may reach of the service, whoever is signed in. */
const openRows: readonly Row[] = [
  ['/api/v1/me', bridgedMethods],
  ['/api/v1/model_subscription_accounts', ['GET', 'POST']],
  [`/api/v1/model_subscription_accounts/model_subscription_account_${id}`, ['PATCH', 'DELETE']],
  [`/api/v1/model_subscription_accounts/connection/agent_${id}`, ['GET', 'POST']],
  ['/api/v1/agent_web_previews', ['GET']],
]

/** Below the session's own organization. */
const organizationRows: readonly Row[] = [
  ['/agents(?:/.*)?', bridgedMethods],
  [`/verification/projects/project_${id}/runs/verification_run_${id}/card`, ['GET']],
  ['/devices', ['GET']],
  [`${device}/control_messages`, ['GET']],
  [`${shortDevice}/folder_listings`, ['POST']],
  [`${shortDevice}/folder_listings/${id200}`, ['GET']],
  [`${shortDevice}/projects/${id200}`, ['DELETE']],
  [`${device}/(?:${deviceActions})`, ['POST']],
  [`${device}/grants`, ['GET', 'POST']],
  [`${device}/grants/all_agents`, ['POST']],
  [`${device}/grants/device_grant_${id}/(?:revise|revoke)`, ['POST']],
  ['/local_agent/responses', ['POST']],
  ['/sandbox_integrations', ['POST']],
  ['/agent_sites', ['GET']],
  [`/agent_sites/${id}(?:/icon)?`, ['GET']],
  [`/agent_sites/${id}/opened`, ['POST']],
  ['/artefacts', ['GET']],
  [`/artefacts/${id200}/page`, ['GET']],
  [`/artefacts/${id200}/draft`, ['PUT']],
  [`/artefacts/${id200}/comment_threads`, ['GET', 'POST']],
  [`/artefacts/${id200}/comment_threads/${id200}`, ['PATCH']],
  [`/artefacts/${id200}/comment_threads/${id200}/comments`, ['POST']],
  ['/agent_integrations', bridgedMethods],
  ['/agent_integrations/custom_mcp', bridgedMethods],
  [`/agent_integrations/${segment}/(?:authorize|sync)`, bridgedMethods],
  [`/agent_integrations/agent_connection_${id}`, ['DELETE']],
  ['/agent_connections', ['POST']],
  [`/agent_connections/agent_connection_${id}/(?:authorize|sync|disconnect)`, ['POST']],
  [`/agent_connections/agent_connection_${id}`, ['DELETE']],
]

interface Rule {
  readonly pattern: RegExp
  readonly methods: readonly Method[]
}

const compile = ([path, methods]: Row): Rule => ({ pattern: new RegExp(`^${path}$`), methods })
const openRules = openRows.map(compile)
const organizationRules = organizationRows.map(compile)

const allows = (rules: readonly Rule[], path: string, method: Method): boolean =>
  rules.some(({ pattern, methods }) => methods.includes(method) && pattern.test(path))

export function organizationPath(organizationId: string): string {
  return `/api/v1/organizations/${encodeURIComponent(organizationId)}`
}

/** The address that a path of the page stands for. Judged as resolved, since that is what the service would see. */
export function resolveAllowedApiUrl(origin: string, path: string, organizationId: string | null, method: Method): URL {
  const url = path.startsWith('/api/v1/') ? URL.parse(path, origin) : null
  if (url && url.origin === origin && !url.username && !url.password && !url.hash) {
    const below = organizationId ? organizationPath(organizationId) : null
    if (allows(openRules, url.pathname, method)) return url
    if (
      below &&
      url.pathname.startsWith(below) &&
      allows(organizationRules, url.pathname.slice(below.length), method)
    ) {
      return url
    }
  }
  throw new Error('Unsupported API path')
}
