import { describe, expect, test } from 'vitest'
import type { NavigationTarget } from '#bridge/records.ts'
import { createSignInHolder } from '../service/credentials.ts'
import { agentLinkFor, parseAgentLink } from './agent-link.ts'
import { createNavigationController } from './controller.ts'

const link = 'quillmar://agents/org_a/agent_b'
const target = { organizationId: 'org_a', agentId: 'agent_b', conversationId: 'main' } as const

describe('agent links', () => {
  test.each([link, `${link}?conversation=main`, 'quillmar://agents/org%5Fa/agent%5Fb'])('accepts %s', (text) => {
    expect(parseAgentLink(text, 'quillmar')).toEqual(target)
  })

  test.each([
    'nonsense',
    'quillmar-dev://agents/org_a/agent_b',
    'quillmar://people/org_a/agent_b',
    'quillmar://agents:80/org_a/agent_b',
    'quillmar://someone@agents/org_a/agent_b',
    'quillmar://agents/org_a',
    `${link}/`,
    `${link}#part`,
    `${link}?conversation=other`,
    `${link}?conversation=main&conversation=main`,
    `${link}?conversation=main&more=1`,
    'quillmar://agents/org_a/agent_%zz',
    'quillmar://agents/org_a/agent_b%2Fc',
    `quillmar://agents/org_a/agent_${'b'.repeat(161)}`,
  ])('refuses %s', (text) => {
    expect(parseAgentLink(text, 'quillmar')).toBeNull()
  })

  test('writes links that it reads', () => {
    expect(agentLinkFor(target, 'quillmar')).toBe(`${link}?conversation=main`)
    expect(parseAgentLink(agentLinkFor(target, 'quillmar'), 'quillmar')).toEqual(target)
  })
})

function setUp() {
  const session = createSignInHolder()
  const events: (NavigationTarget | string)[] = []
  const controller = createNavigationController({
    scheme: 'quillmar',
    credentials: session.read,
    changed: (change) => events.push(change),
  })
  const tell = () => controller.sessionChanged(() => events.push(`session ${controller.generation}`))
  const signIn = (organizationId: string) => {
    session.replace({ token: 'one', userId: 'user', organizationId })
    tell()
  }
  return { controller, events, signIn, tell }
}

test('a link that waited for the sign-in comes after the news of the session', () => {
  const { controller, events, signIn } = setUp()
  expect(controller.open(link)).toBe(true)
  expect(controller.getSnapshot()).toBeNull()
  signIn('org_a')
  const delivered = { revision: 1, sessionGeneration: 1, target }
  expect(events).toEqual(['session 1', delivered])
  expect(controller.getSnapshot()).toEqual(delivered)
})

test('the latest link stays until the page has taken it, and never outlives its session', () => {
  const { controller, events, signIn, tell } = setUp()
  signIn('org_a')
  controller.open(link)
  controller.open('quillmar://agents/org_other/agent_b')
  expect(events.at(-1)).toMatchObject({ revision: 2, error: expect.stringContaining('another organization') })
  controller.acknowledge(1)
  expect(controller.getSnapshot()?.revision).toBe(2)
  controller.acknowledge(2)
  expect(controller.getSnapshot()).toBeNull()

  controller.open(link)
  tell()
  expect(controller).toMatchObject({ generation: 1 })
  expect(controller.getSnapshot()?.revision).toBe(3)
  signIn('org_b')
  expect(controller).toMatchObject({ generation: 2 })
  expect(controller.getSnapshot()).toBeNull()
  expect(controller.open('quillmar://elsewhere')).toBe(false)
})
