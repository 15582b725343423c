import { z } from 'zod'
import { resultPage } from './approval-page.ts'
import { type Api, json, readBody, text } from './http.ts'
import { type Service, sessionOf } from './service.ts'
import { newId } from './workspace.ts'

const version = '0.2.0'

/** What the application opens in a browser or reads outside the API. */
export function addWebRoutes(api: Api, service: Service): void {
  api.get('/:organization/settings/integrations', (c) =>
    c.html(resultPage('Integrations', 'Here an organization connects its apps and accounts.')),
  )

  api.get('/:organization/agents/integrations/:app', (c) =>
    c.html(resultPage('Integrations', `Here an organization sets up its own ${c.req.param('app')} app.`)),
  )

  api.post('/api/v1/qil_site_access/sessions', async (c) => {
    await readBody(c, { host: text.min(1) })
    sessionOf(service, c)
    return json({ cookie_name: 'site_access', session_token: newId('site'), max_age: 3600 })
  })

  api.get('/api/v1/qil_site_access/start', (c) => c.html(resultPage('Sign in to this site', 'Opening the site…')))

  api.get('/desktop/latest/:platform/releases.json', (c) => {
    const platform = z
      .string()
      .regex(/^[a-z0-9-]+$/)
      .parse(c.req.param('platform'))
    const url = new URL(`/desktop/v${version}/Quillmar-${platform}.zip`, c.req.url).href
    return json({
      currentRelease: version,
      releases: [{ version, updateTo: { version, url, name: `Quillmar ${version}` } }],
    })
  })

  api.get('/desktop/:version/:archive', () => new Response(Buffer.alloc(64 * 1024, 'quillmar')))
}
