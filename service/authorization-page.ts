import { authorizationPage, resultPage } from './approval-page.ts'
import { type Api, type Call, Refusal } from './http.ts'
import type { Authorization, Service } from './service.ts'
import { newId } from './workspace.ts'

/** The address at which the person decides. */
export function authorizationUrl(service: Service, c: Call, authorization: Authorization): string {
  const id = newId('grant')
  service.authorizations.set(id, authorization)
  return new URL(`/connect/authorize?grant=${id}`, c.req.url).href
}

/** Stands for the sign-in pages of all apps. */
export function addAuthorizationPage(api: Api, service: Service): void {
  const find = (c: Call): Authorization => {
    const authorization = service.authorizations.get(c.req.query('grant') ?? '')
    if (!authorization) throw new Refusal(404, 'This sign-in has expired.')
    return authorization
  }
  api.get('/connect/authorize', (c) => c.html(authorizationPage(find(c).title)))
  api.post('/connect/authorize', async (c) => {
    const authorization = find(c)
    const isAllowed = (await c.req.formData()).get('decision') === 'allow'
    authorization.finish(isAllowed)
    service.authorizations.delete(c.req.query('grant')!)
    return c.html(
      isAllowed
        ? resultPage('Connected', 'Go back to the application.')
        : resultPage('Sign-in failed', 'Nothing was connected. Go back to the application to try again.'),
    )
  })
}
