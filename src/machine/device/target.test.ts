import { expect, test } from 'vitest'
import { normalizeConnectionTarget, validateFreshTarget, validateSavedTarget } from './target.ts'

const pairing = { device_id: 'device_registration_1', native_device_id: 'a'.repeat(64), pairing_generation: 3 }
const organizationId = 'org_tern'
const origin = 'https://quillmar.example'
const path = `/_devices/${organizationId}/devices/node/device_registration_1/${'a'.repeat(64)}/3`
const node = { version: 1, ...pairing, websocket_url: `wss://node.example${path}` }
const fresh = { ...node, bootstrap_token: 'secret', expires_at: '2030-01-01T00:00:00Z' }
const control = { version: 2, transport: 'https-control-v1', ...pairing }
const now = Date.parse('2029-12-31T23:59:59Z')

test('a target is kept in one form, without its secrets', () => {
  const target = { connection: { ...control, api_origin: origin, native: fresh }, organizationId }
  validateFreshTarget(target, now)
  const kept = normalizeConnectionTarget(target)
  validateSavedTarget(kept)
  expect(JSON.stringify(kept)).toBe(
    JSON.stringify({
      organizationId,
      connection: { version: 2, ...pairing, api_origin: origin, transport: 'https-control-v1', native: node },
    }),
  )
})

test('targets that cannot be one are refused', () => {
  const refusals: [string, object][] = [
    ['Invalid saved device connection', { ...control, pairing_generation: 0 }],
    ['Invalid direct control connection', { ...control, transport: undefined }],
    ['Invalid direct control connection', { ...control, more: 1 }],
    ['Invalid Desktop origin', { ...control, api_origin: `${origin}/` }],
    ['Invalid Desktop origin', { ...control, api_origin: 'http://10.0.0.1' }],
    ['Invalid Desktop native transport', { ...control, native: node }],
    ['Invalid saved node connection', fresh],
    ['Invalid saved node endpoint', { ...node, pairing_generation: 4 }],
    ['Invalid saved node endpoint', { ...node, websocket_url: `${node.websocket_url}?a` }],
  ]
  for (const [failure, connection] of refusals) {
    expect(() => validateSavedTarget({ organizationId, connection }), failure).toThrow(failure)
  }
  expect(() => validateSavedTarget({ organizationId: 'org_a-b', connection: control })).toThrow('Invalid saved device')
  expect(() => validateFreshTarget({ organizationId, connection: fresh }, now + 1000)).toThrow(
    'Invalid node connection',
  )
})
