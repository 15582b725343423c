import { expect, test } from 'vitest'
import type { PlatformNotification } from '#platform/contract.ts'
import { createDesktopNotifications } from './notifications.ts'
import { createSignInHolder } from './service/credentials.ts'
import { confirmNotificationShown, createToast } from './toast.ts'

type Report = 'onShown' | 'onClosed' | 'onFailed' | 'onClicked'

/** A notification server that shows at once, unless told to fail or to keep silent. */
function createNotification(title: string, outcome: { next: Report | 'silence' }) {
  const listeners = new Map<Report, Set<(payload: never) => void>>()
  const subscribe = (report: Report) => (listener: (payload: never) => void) => {
    const known = listeners.get(report) ?? new Set()
    listeners.set(report, known.add(listener))
    return () => void known.delete(listener)
  }
  const report = (name: Report) => [...(listeners.get(name) ?? [])].forEach((listener) => listener(undefined as never))
  const state = { title, isOpen: false, report, listeners }
  const notification: PlatformNotification = {
    show() {
      state.isOpen = outcome.next === 'onShown'
      if (outcome.next !== 'silence') report(outcome.next)
    },
    close() {
      state.isOpen = false
      report('onClosed')
    },
    onShown: subscribe('onShown'),
    onClosed: subscribe('onClosed'),
    onFailed: subscribe('onFailed'),
    onClicked: subscribe('onClicked'),
  }
  return { state, notification }
}

function setUp() {
  const session = createSignInHolder()
  session.replace({ token: 'one', userId: 'user', organizationId: 'org_a' })
  const window = { isFocused: false }
  const outcome = { next: 'onShown' as Report | 'silence' }
  const made: ReturnType<typeof createNotification>['state'][] = []
  const opened: string[] = []
  const notifications = createDesktopNotifications({
    credentials: session.read,
    supported: async () => true,
    focused: () => window.isFocused,
    toast(title, body) {
      const create = () => {
        const { state, notification } = createNotification(title, outcome)
        made.push(state)
        return notification
      }
      return createToast({ create }, title, body)
    },
    open: ({ agentId }) => opened.push(agentId),
  })
  const notify = (agentId: string, messageId: string, changes = {}) =>
    notifications.notify({
      userId: 'user',
      organizationId: 'org_a',
      agentId,
      messageId,
      title: messageId,
      body: '',
      ...changes,
    })
  const openTitles = () => made.filter(({ isOpen }) => isOpen).map(({ title }) => title)
  return { session, window, outcome, made, opened, notifications, notify, openTitles }
}

test('shows one notification for each agent, and none twice', async () => {
  const { window, notify, openTitles, notifications } = setUp()
  window.isFocused = true
  expect(await notify('agent_a', '1')).toBe(false)
  window.isFocused = false
  expect(await notify('agent_a', '1')).toBe(true)
  expect(await notify('agent_a', '1')).toBe(false)
  expect(await notify('agent_a', '2')).toBe(true)
  expect(await notify('agent_b', '3')).toBe(true)
  expect(openTitles()).toEqual(['2', '3'])
  notifications.clearScope({ userId: 'user', organizationId: 'org_a', agentId: 'agent_a' })
  expect(openTitles()).toEqual(['3'])
  for (let index = 0; index < 512; index++) await notify('agent_c', `c${index}`)
  expect(await notify('agent_a', '1')).toBe(true)
})

test('a click opens the conversation only while it still belongs to the session', async () => {
  const { session, made, opened, notify, notifications } = setUp()
  await notify('agent_a', '1')
  await notify('agent_b', '2')
  made[0]!.report('onClicked')
  made[0]!.report('onClicked')
  session.replace({ ...session.read()!, organizationId: 'org_b' })
  made[1]!.report('onClicked')
  expect(opened).toEqual(['agent_a'])
  session.replace({ token: 'two', userId: 'user', organizationId: 'org_a' })
  notifications.sessionChanged()
  expect(made.every(({ isOpen }) => !isOpen)).toBe(true)
  expect(await notify('agent_a', '1')).toBe(true)
})

test.each([
  [{ userId: 'another' }, 'Notification scope is no longer signed in'],
  [{ agentId: 'agent_a b' }, 'Invalid agent notification'],
  [{ messageId: '' }, 'Invalid agent notification'],
  [{ body: 'b'.repeat(1001) }, 'Invalid agent notification'],
])('refuses %o', async (changes, message) => {
  const { notify, made } = setUp()
  await expect(notify('agent_a', '1', changes)).rejects.toThrow(message)
  expect(made).toEqual([])
})

test('says so when the desktop did not show it', async () => {
  const { outcome, notify, notifications } = setUp()
  outcome.next = 'onFailed'
  await expect(notify('agent_a', '1')).rejects.toThrow('Desktop notification was not confirmed.')
  outcome.next = 'silence'
  const waiting = notify('agent_a', '2')
  notifications.clearAgent('agent_a')
  expect(await waiting).toBe(false)
  const { notification, state } = createNotification('3', outcome)
  await expect(confirmNotificationShown(notification, 20, new AbortController().signal)).rejects.toThrow(
    'not confirmed',
  )
  expect([...state.listeners.values()].every(({ size }) => size === 0)).toBe(true)
})
