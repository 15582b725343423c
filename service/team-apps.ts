import { readFileSync } from 'node:fs'
import { z } from 'zod'
import {
  type Api,
  type Call,
  idempotencyKey,
  json,
  optionalText,
  organizationPath,
  pageOf,
  readBody,
  readQuery,
  Refusal,
} from './http.ts'
import { organizationOf, type Service } from './service.ts'
import type { TeamApp } from './workspace.ts'

const pageSize = 24

/** Pages that agents published. */
export function addTeamAppRoutes(api: Api, service: Service): void {
  const appRecord = (c: Call, app: TeamApp) => ({
    ...app,
    icon_url: `${organizationPath.replace(':organization', organizationOf(service, c).id)}/agent_sites/${app.id}/icon`,
  })
  const appOf = (c: Call): TeamApp => {
    const app = organizationOf(service, c).teamApps.find(({ id }) => id === c.req.param('site'))
    if (!app) throw new Refusal(404, 'The app does not exist.')
    return app
  }

  api.get(`${organizationPath}/agent_sites`, (c) => {
    const { cursor } = readQuery(c, { cursor: optionalText })
    const { items, next } = pageOf(organizationOf(service, c).teamApps, cursor, pageSize)
    return json({ items: items.map((app) => appRecord(c, app)), next_cursor: next })
  })
  api.get(`${organizationPath}/agent_sites/:site`, (c) => json(appRecord(c, appOf(c))))
  api.get(`${organizationPath}/agent_sites/:site/icon`, (c) => {
    appOf(c)
    const icon = readFileSync(new URL('demo/assets/app-icon.webp', import.meta.url))
    return new Response(icon, { headers: { 'Content-Type': 'image/webp' } })
  })
  api.post(`${organizationPath}/agent_sites/:site/opened`, async (c) => {
    idempotencyKey(c)
    await readBody(c, { surface: z.literal('desktop'), view: z.enum(['frame', 'external']) })
    appOf(c)
    return json({})
  })
}
