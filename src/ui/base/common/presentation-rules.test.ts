import { expect, test } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import { connectThisComputerAction, deviceStatusLabel } from './device-presentation.ts'
import {
  expectedSubscriptionAction,
  filterProviderSignInMethods,
  readCachedSubscriptions,
  rememberSubscriptions,
  subscriptionLoadFailure,
} from './subscription-helpers.ts'

const paired = { deviceId: 'device-1' }
const idle = { pending: false, disabled: false }

test.for([
  ['the list is still loading', { registryReady: false }, null],
  ['this build cannot connect', { available: false }, null],
  ['not yet paired', {}, idle],
  ['paired', { native: paired }, null],
  ['paired, may be tried again', { native: { ...paired, connectionRetryable: true } }, idle],
  ['paired, the last attempt failed', { native: paired, manualError: 'No network' }, idle],
  ['pairing', { native: { pending: true } }, { pending: true, disabled: true }],
] as const)('connecting this computer: %s', ([, state, expected]) => {
  expect(connectThisComputerAction({ available: true, registryReady: true, connecting: false, ...state })).toEqual(
    expected,
  )
})

test('an unknown connection status reads as registered', () => {
  expect(['offline', 'toString', 'new'].map(deviceStatusLabel)).toEqual(['Offline', 'Registered', 'Registered'])
})

test('sign-in methods belong to one provider', () => {
  const methods = ['openai/openai-key', 'openai/openai-device-code', 'xai/key', 'xai-beta/key'].map((id) => ({ id }))
  expect(filterProviderSignInMethods('openai', methods)).toEqual([{ id: 'openai/openai-device-code' }])
  expect(filterProviderSignInMethods('xai', methods)).toEqual([{ id: 'xai/key' }])
})

test('the 51st agent pushes out the one that was written longest ago', () => {
  const scope = (agent: number) => ({ userId: '1', organizationId: 'o', agentId: `a${agent}` })
  for (let agent = 0; agent < 50; agent++) rememberSubscriptions(scope(agent), { methods: [] })
  rememberSubscriptions(scope(0), { methods: [{ id: 'new' }] })
  rememberSubscriptions(scope(50), { methods: [] })
  expect(readCachedSubscriptions(scope(0))).toEqual({ methods: [{ id: 'new' }] })
  expect(readCachedSubscriptions(scope(1))).toBeNull()
  rememberSubscriptions(scope(0), null)
  expect(readCachedSubscriptions(scope(0))).toBeNull()
})

test('an agent that is starting is waited for only while an update is pending', () => {
  const starting = new TavApiError('Starting', { status: 503, body: { code: 'gateway_starting' } })
  expect(subscriptionLoadFailure(true, starting)).toEqual({ retry: true, error: null })
  expect(subscriptionLoadFailure(false, starting)).toEqual({ retry: false, error: 'Starting' })
  expect(subscriptionLoadFailure(true, 'odd')).toEqual({ retry: false, error: 'Could not load subscriptions.' })
})

test('the awaited action takes the profile that the service chose', () => {
  const select = { action_name: 'select', profile_id: 'mine' }
  expect(expectedSubscriptionAction(select, { pending: true, profile_id: 'theirs' }).profile_id).toBe('theirs')
  expect(expectedSubscriptionAction(select, { pending: true })).toBe(select)
  expect(expectedSubscriptionAction(select, { profile_id: 'theirs' })).toBe(select)
  const reconnect = { action_name: 'reconnect' }
  expect(expectedSubscriptionAction(reconnect, { pending: true, profile_id: 'theirs' })).toBe(reconnect)
})
