import { z } from 'zod'
import { resultPage } from './approval-page.ts'
import { type Api, json, optionalText, organizationPath, readBody, text } from './http.ts'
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

  api.get('/:organization/artefacts/:artefact', (c) =>
    c.html(resultPage('Harbour fees', 'A berth at the north quay is €38 a night, and €52 in the season.')),
  )

  // The application takes only a viewer that is reached over https, and opens the page itself otherwise.
  api.post(`${organizationPath}/artefacts/:artefact/view_tokens`, async (c) => {
    const { organization_slug } = await readBody(c, {
      organization_slug: text.min(1),
      version: z.int().min(1).optional(),
      file: optionalText,
    })
    sessionOf(service, c)
    const viewer = new URL(`/${organization_slug}/artefacts/${c.req.param('artefact')}`, c.req.url)
    viewer.searchParams.set('tav_view_token', newId('view'))
    return json({ viewer_url: viewer.href, expires_in: 3600 })
  })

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
