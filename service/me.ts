import { type Api, json } from './http.ts'
import { type Service, userOf } from './service.ts'

export function addMeRoutes(api: Api, service: Service): void {
  api.get('/api/v1/me', (c) => {
    const { organizationIds, ...user } = userOf(service, c)
    return json({
      ...user,
      enabled_features: ['orlet_call_header_ui', 'desktop_local_agents'],
      organizations: service.workspace.organizations
        .filter(({ id }) => organizationIds.includes(id))
        .map(({ id, slug, name }) => ({ id, slug, name })),
      analytics_distinct_id: user.id,
      analytics_internal: false,
    })
  })
}
