import { expect, test } from 'vitest'
import type { SessionStatus } from '#bridge/records.ts'
import { followSessionChange, type SessionChangeSteps } from './session-change.ts'

/** Every step writes down its name, also those of services that come to the core one day. */
function record(status: SessionStatus): string[] {
  const calls: string[] = []
  const steps = new Proxy({} as SessionChangeSteps, {
    get: (_, name: string) => (value: unknown) => {
      calls.push(name === 'setBackgroundThrottling' ? `${name} ${String(value)}` : name)
    },
  })
  followSessionChange(status, steps)
  return calls
}

test('closes what belonged to the old sign-in before the page hears of the new one', () => {
  const always = [
    'closeStreams',
    'closeBrowserViews',
    'closeCoordinationListener',
    'closeMcpSignIns',
    'stopEgress',
    'resetNotifications',
    'announce',
  ]
  expect(record({ state: 'signed_in', userId: 'user', organizationId: 'org_a' })).toEqual([
    'resumeHostedCodex',
    'lockInference',
    'closeApprovalWatcher',
    'setBackgroundThrottling false',
    'reconnectDevice',
    ...always,
    'startEgress',
    'closeBrowserOperations',
    'refreshBrowserOperationsDevice',
  ])
  expect(record({ state: 'signing_in' })).toEqual([
    'lockInference',
    'closeApprovalWatcher',
    'setBackgroundThrottling true',
    ...always,
    'closeBrowserOperations',
    'refreshBrowserOperationsDevice',
  ])
})
