import { expect, test } from 'vitest'
import { startHttpServer } from '../testing/http-server.ts'
import { checkIntegrationAuthorizationUrl, checkWebPath, createBrowserPages } from './browser-pages.ts'
import { createHttpClient } from './http-client.ts'
import { createServiceClient } from './service-client.ts'

const origin = 'https://service.example'

test('a path stays on the service', () => {
  expect(checkWebPath('/a/b?c=d', origin)).toBe(`${origin}/a/b?c=d`)
  for (const path of [null, 'a', '//other.example', '/\\other.example', '/\t/other.example', '/\n\\other.example']) {
    expect(() => checkWebPath(path, origin), String(path)).toThrow('Invalid Quillmar path')
  }
})

test.each([
  ['https://store.example/a', 3, null],
  ['http://127.0.0.1:9000/a', 3, null],
  ['http://store.example/a', 3, 'App authorization requires HTTPS'],
  ['file:///etc/passwd', 3, 'Unsupported browser URL'],
  ['https://store.example/a', 2, 'Sign-in changed. Open the store again to connect.'],
])('authorization at %s of generation %i', (url, generation, refusal) => {
  const check = () => checkIntegrationAuthorizationUrl({ url, generation }, 3, true)
  if (refusal) expect(check).toThrow(refusal)
  else expect(check()).toBe(url)
})

test('opens the settings of the session’s own organization', async () => {
  let organizations = [{ id: 'org_a', slug: 'our team' }]
  const service = await startHttpServer((request, response) => {
    const isSignedIn = request.headers.authorization === 'Bearer one'
    response.writeHead(isSignedIn ? 200 : 403).end(JSON.stringify(isSignedIn ? { organizations } : { error: 'No' }))
  })
  const session = { token: 'one', userId: 'user', organizationId: 'org_a' }
  const addresses: string[] = []
  const pages = createBrowserPages({
    origin: service,
    client: createServiceClient(service, createHttpClient().fetch),
    credentials: () => ({ ...session }),
    openAddress: async (address) => void addresses.push(address),
  })
  await pages.openOrganizationApps()
  expect(addresses).toEqual([`${service}/our%20team/settings/integrations`])

  const late = pages.openOrganizationApps()
  session.token = 'two'
  await expect(late).rejects.toThrow('Sign-in changed. Open app settings again.')
  await expect(pages.openOrganizationApps()).rejects.toThrow('No')
  session.token = 'one'
  organizations = []
  await expect(pages.openOrganizationApps()).rejects.toThrow('The approved organization is no longer available.')
  expect(addresses).toHaveLength(1)
})
