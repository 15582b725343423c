import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, vi } from 'vitest'
import type { FaultSettings } from '../../service/faults.ts'
import { mainConversationId } from '../../service/workspace.ts'
import type { Application } from './application.ts'
import { buildSharedHouse, call, type House } from './house.ts'

const agents = ['Juniper', 'Front Desk', 'Pricing Watch'] as const
type AgentName = (typeof agents)[number]

interface Trouble {
  readonly faults?: Partial<FaultSettings>
  /** What the person or the computer does right after the message left the composer. */
  readonly then?: 'switch' | 'reload' | 'kill'
}

const onSend = (fault: Omit<FaultSettings['requests'][number], 'on'>): Partial<FaultSettings> => ({
  requests: [{ on: 'POST /inputs', ...fault }],
})

const troubles: Readonly<Record<string, Trouble>> = {
  'no trouble': {},
  'line cut before acceptance': { faults: onSend({ do: 'cut-before', times: 1 }) },
  'line cut after acceptance': { faults: onSend({ do: 'cut-after', times: 1 }) },
  'service answers 503': { faults: onSend({ do: 'answer', status: 503, times: 2 }) },
  'delivery waits': { faults: { holdInputsMs: 600 } },
  'answer comes late': { faults: onSend({ do: 'late', ms: 800, times: 1 }) },
  'agent switched': { then: 'switch' },
  'agent switched, line cut after acceptance': { faults: onSend({ do: 'cut-after', times: 1 }), then: 'switch' },
  'page reloaded, line cut after acceptance': { faults: onSend({ do: 'cut-after', times: 1 }), then: 'reload' },
  'page reloaded, slow service': { faults: onSend({ do: 'slow', ms: 500, times: 1 }), then: 'reload' },
  'application killed': { then: 'kill' },
  'application killed, line cut before acceptance': { faults: onSend({ do: 'cut-before', times: 1 }), then: 'kill' },
}

/** Kills and reloads take longer than many messages, so they come in some rounds only. */
const roundsPerStart = 4

function troubleOf(index: number): readonly [name: string, trouble: Trouble] {
  const all = Object.entries(troubles)
  const found = all[index % all.length]!
  const isStart = found[1].then === 'kill' || found[1].then === 'reload'
  return isStart && Math.floor(index / all.length) % roundsPerStart > 0 ? all[0]! : found
}

export interface SendRunCounts {
  readonly sent: number
  readonly lost: readonly string[]
  readonly double: readonly string[]
  /** Texts that an agent's transcript shows more than once. */
  readonly shownTwice: readonly string[]
  /** How often the application asked what had become of a message. */
  readonly deliveryChecks: number
  readonly troubles: Readonly<Record<string, number>>
}

const messagePattern = /^Message \d+ of \d+$/

const composer = (page: Page, agent: AgentName) => page.getByRole('textbox', { name: `Message ${agent}`, exact: true })

async function openAgent(page: Page, agent: AgentName): Promise<void> {
  await page.getByRole('list', { name: 'Agents' }).getByRole('button', { name: agent }).first().click()
  await composer(page, agent).waitFor()
}

/** Presses Enter as a person would until the composer lets go of its text. */
async function sendWritten(page: Page, agent: AgentName): Promise<void> {
  const field = composer(page, agent)
  await vi.waitFor(
    async () => {
      if ((await field.textContent()) === '') return
      await field.press('Enter')
      expect(await field.textContent()).toBe('')
    },
    { timeout: 30_000, interval: 100 },
  )
}

/** What people wrote in the agents' main conversations, as the service has it. */
function textsAtService({ service }: House): string[] {
  return service.state.organizations
    .flatMap((organization) => organization.agents)
    .flatMap(({ conversations }) => {
      const conversation = conversations.get(mainConversationId)
      return conversation ? [...conversation.messages, ...conversation.held.map(({ message }) => message)] : []
    })
    .map(({ text }) => text)
    .filter((text) => messagePattern.test(text))
}

const repeated = (texts: readonly string[]) => [
  ...new Set(texts.filter((text, index) => texts.indexOf(text) !== index)),
]

/** Gives up after a while: what is missing by then is lost. */
async function until(isDone: () => boolean): Promise<void> {
  for (let waited = 0; waited < 30_000 && !isDone(); waited += 100) await pause(100)
}

/** Sends messages through the real composer while everything goes wrong, and counts what arrived. */
export async function runSends(count: number): Promise<SendRunCounts> {
  const house = await buildSharedHouse({ pace: { deltaMs: 1, work: 0.01 } })
  try {
    return await sendAll(house, count)
  } finally {
    await house.close()
  }
}

async function sendAll(house: House, count: number): Promise<SendRunCounts> {
  let application: Application = await house.start()
  await call(application, 'signIn')
  const met: Record<string, number> = {}
  const receivers = new Map<string, AgentName>()
  const texts = Array.from({ length: count }, (_, index) => `Message ${index + 1} of ${count}`)

  for (const [index, text] of texts.entries()) {
    const [name, { faults, then }] = troubleOf(index)
    const agent = agents[Math.floor(index / 2) % agents.length]!
    met[name] = (met[name] ?? 0) + 1
    receivers.set(text, agent)
    house.service.faults.clear()
    await openAgent(application.page, agent)
    // What is left of a message that the application had not stored yet goes first.
    await sendWritten(application.page, agent)
    if (faults) house.service.faults.set(faults)
    await composer(application.page, agent).fill(text)
    await sendWritten(application.page, agent)
    // Each time at another moment of the delivery.
    await pause((index * 37) % 250)
    if (then === 'switch') await openAgent(application.page, agents[(agents.indexOf(agent) + 1) % agents.length]!)
    else if (then === 'reload') await application.page.reload()
    else if (then === 'kill') {
      await application.kill()
      application = await house.start()
    }
  }

  house.service.faults.clear()
  const shownTwice: string[] = []
  for (const agent of agents) {
    const { page } = application
    await openAgent(page, agent)
    await sendWritten(page, agent)
    const expected = texts.filter((text) => receivers.get(text) === agent)
    await until(() => expected.every((text) => textsAtService(house).includes(text)))
    const rows = page.getByRole('region', { name: 'Conversation', exact: true }).getByText(messagePattern)
    await rows.last().waitFor()
    shownTwice.push(...repeated(await rows.allTextContents()))
  }
  const arrived = textsAtService(house)
  return {
    sent: count,
    lost: texts.filter((text) => !arrived.includes(text)),
    double: repeated(arrived),
    shownTwice,
    deliveryChecks: house.service.log.find('/input_delivery').length,
    troubles: met,
  }
}
