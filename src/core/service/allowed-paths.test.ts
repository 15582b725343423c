import { expect, test } from 'vitest'
import type { BridgedRequest } from '#bridge/records.ts'
import { resolveAllowedApiUrl } from './allowed-paths.ts'

const origin = 'https://service.example'
const org = '/api/v1/organizations/org_a'
const device = `${org}/devices/device_registration_1`

test.each<[BridgedRequest['method'], string, string?]>([
  ['GET', '/api/v1/me'],
  ['PATCH', '/api/v1/model_subscription_accounts/model_subscription_account_1'],
  ['GET', `${org}/agents?cursor=1`],
  ['DELETE', `${org}/agents/agent_1/orlet/anything`],
  ['GET', `${org}/agents/../../../me`, '/api/v1/me'],
  ['GET', `${org}/agents/%2e%2e/artefacts`, `${org}/artefacts`],
  ['POST', `${device}/retry_control`],
  ['POST', `${device}/grants/device_grant_1/revoke`],
  ['GET', `${org}/agent_sites/site-1/icon`],
  ['POST', `${org}/agent_integrations/some.app/sync`],
  ['DELETE', `${org}/agent_connections/agent_connection_1`],
])('allows %s %s', (method, path, resolved = path) => {
  expect(resolveAllowedApiUrl(origin, path, 'org_a', method).href).toBe(origin + resolved)
})

test.each([
  ['GET', '/api/v2/me'],
  ['GET', '/api/v1/users'],
  ['GET', '/api/v1/me/'],
  ['GET', '/api/v1/me#part'],
  ['POST', '/api/v1/../../other'],
  ['GET', `${org}/agents/../members`],
  ['GET', `${org}/agents/%2E%2e/%2e%2e/org_b/agents`],
  ['GET', `${org}/agents/..\\members`],
  ['GET', '/api/v1/organizations/org_b/agents'],
  ['GET', '/api/v1/organizations/org_ab/agents'],
  ['GET', `${org}/agentsecrets`],
  ['GET', `${device}/rename`],
  ['POST', `${org}/devices`],
  ['POST', `${device}/grants/device_grant_1/delete`],
  ['GET', `${org}/artefacts/${'a'.repeat(201)}/page`],
  ['GET', `//other.example/api/v1/me`],
  ['GET', 'https://other.example/api/v1/me'],
] as const)('refuses %s %s', (method, path) => {
  expect(() => resolveAllowedApiUrl(origin, path, 'org_a', method)).toThrow('Unsupported API path')
})

test('without an organization only the paths of the person are open', () => {
  expect(resolveAllowedApiUrl(origin, '/api/v1/me', null, 'GET').pathname).toBe('/api/v1/me')
  expect(() => resolveAllowedApiUrl(origin, `${org}/agents`, null, 'GET')).toThrow('Unsupported API path')
})
