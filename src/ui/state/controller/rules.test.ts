import { expect, test, vi } from 'vitest'
import type { NavigationTarget } from '#bridge/records.ts'
import { toApiError } from '#shared/api-error.ts'
import type { PresentedMessage } from '../conversation/types.ts'
import { withFailedReply } from './failed-reply.ts'
import { createNavigationLinkHandler } from './navigation-links.ts'
import { describeReplyError, refusalText } from './reply-error.ts'
import { platformBillingAction, updateSubscriptionsAndWait } from './subscription-change.ts'
import { createViewHistory } from './view-history.ts'

const unreachable = 'Can’t reach your agent right now.'
const unknown = 'Something went wrong with this conversation.'

test.each([
  ['Agent access is no longer available.', 'Agent access is no longer available.', false],
  ['Error: Claude’s limit has been reached. Try at 5.', 'Claude’s limit has been reached. Try at 5.', false],
  ['The AI service reached its rate or usage limit.', 'The AI service reached its rate or usage limit.', false],
  [
    'The agent stopped reporting this run. Its outcome is unknown.',
    'This reply stopped updating. Send another message to carry on.',
    true,
  ],
  ["error invoking remote method 'request':  TypeError: Failed to fetch", unreachable, true],
  ['Error: The request timed out', unreachable, true],
  [
    'This link belongs to another organization. Sign out and sign in with that organization to open it.',
    'This link belongs to another organization. Sign out and sign in with that organization to open it.',
    false,
  ],
  ['fetch failed', unreachable, true],
  ['terminated', unreachable, true],
  ['The gateway answered 503.', unreachable, true],
  ['Room 1503 is closed.', 'Room 1503 is closed.', true],
  ['This agent is paused (ask Ada)!', 'This agent is paused (ask Ada)!', true],
  ['TypeError in the reply.', unknown, true],
  ['Failed at readPage (pages.js).', unknown, true],
  ['The state run_not_found is unknown.', unknown, true],
  ['no capital letter.', unknown, true],
  ['', unknown, true],
])('%s', (text, message, retry) => {
  expect(describeReplyError(text)).toEqual({ message, retry })
})

test.each([
  [422, { error: 'Text is too long (maximum is 20000 characters)' }, 'Text is too long (maximum is 20000 characters).'],
  [422, { errors: { text: ['This agent is paused!'] } }, 'This agent is paused!'],
  [413, null, 'This message is too large to send. Shorten it, or send fewer files.'],
  [422, null, unknown],
  [500, { error: 'Undefined method for nil' }, unknown],
])('a refusal with %i and %j reads as a sentence', (status, body, message) => {
  const refusal = toApiError(body, { status, statusText: 'Unprocessable Content' })
  expect(describeReplyError(refusalText(refusal, '')).message).toBe(message)
})

test('a failed run says why after its last message, unless the agent has said so', () => {
  const run = { run_id: 'r1', status: 'failed', error: 'Out of disk space.' }
  const asked: PresentedMessage = { id: 'm1', role: 'user', text: 'Do it', run_id: 'r0', execution_run_id: 'r1' }
  const later: PresentedMessage = { id: 'm2', role: 'user', text: 'And?', run_id: 'r2' }
  const shown = withFailedReply(run, [asked, later])
  expect(shown.map(({ id }) => id)).toEqual(['m1', 'failed-reply:r1', 'm2'])
  const said: PresentedMessage = { ...shown[1]!, id: 'm3' }
  for (const messages of [[asked, said, later], [later]]) expect(withFailedReply(run, messages)).toBe(messages)
  expect(withFailedReply(run, [])).toHaveLength(1)
})

test('the history skips what cannot be visited, and drops it when a new way begins there', () => {
  const history = createViewHistory()
  for (const agentId of ['a', 'b', 'b', 'c']) history.remember(agentId, 'main')
  history.forget('b')
  expect(history.move(-1)?.agentId).toBe('a')
  expect([history.canMove(-1), history.move(1)?.agentId]).toEqual([false, 'c'])
  history.forget('c')
  history.remember('d', 'main')
  expect([history.move(-1)?.agentId, history.canMove(-1)]).toEqual(['a', false])
  history.remember('a', 'main')
  expect(history.move(1)?.agentId).toBe('d')
})

test('links open in order, once, and only in the session that they were meant for', async () => {
  const link = (revision: number, sessionGeneration: number, agentId: string): NavigationTarget => ({
    revision,
    sessionGeneration,
    target: { organizationId: 'org_1', agentId, conversationId: 'main' },
  })
  let offer: (target: NavigationTarget) => void = () => undefined
  let isReady = false
  let generation = 1
  const select = vi.fn(async () => undefined)
  const acknowledgeNavigation = vi.fn(async () => undefined)
  const links = createNavigationLinkHandler({
    bridge: {
      navigation: async () => link(1, 1, 'agent_early'),
      onNavigation(listener) {
        offer = listener
        return () => undefined
      },
      acknowledgeNavigation,
    },
    ready: () => isReady,
    organizationId: () => 'org_1',
    owner: () => 'cache',
    sessionGeneration: () => generation,
    select,
    failed: (message) => expect.unreachable(message),
  })
  await links.start()
  offer(link(2, 1, 'agent_newer'))
  offer(link(1, 1, 'agent_early'))
  isReady = true
  links.ready()
  offer(link(2, 1, 'agent_newer'))
  isReady = false
  offer(link(3, 1, 'agent_of_old_session'))
  generation = 2
  links.sessionChanged()
  isReady = true
  links.ready()
  expect(select.mock.calls).toEqual([['agent_newer']])
  expect(acknowledgeNavigation.mock.calls).toEqual([[2]])
})

test('a subscription change is followed until the settings show it', async () => {
  const applied = { available: false, version: 2 }
  const subscriptions = vi.fn(async () => applied)
  subscriptions.mockResolvedValueOnce({ available: true, version: 1 } as never)
  const updateSubscriptions = vi.fn(async () => ({ pending: true }) as const)
  const result = updateSubscriptionsAndWait({
    api: { subscriptions, updateSubscriptions },
    organizationId: 'org_1',
    agentId: 'agent_a',
    // The plans of a shared agent have no version of their own.
    input: platformBillingAction({ available: false, version: '', sharing_version: 3 }),
    signal: new AbortController().signal,
    wait: async () => undefined,
  })
  expect(await result).toBe(applied)
  expect(updateSubscriptions).toHaveBeenCalledWith(
    expect.objectContaining({ body: expect.objectContaining({ version: '3' }) }),
  )
  expect(subscriptions).toHaveBeenCalledTimes(2)
})
