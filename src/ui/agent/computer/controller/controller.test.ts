import { beforeEach, expect, test, vi } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import type { AgentComputer, ComputerConnection } from '#ui/state/api/agent-computer-records.ts'
import { createAgentComputerController } from './controller.ts'
import type { AgentComputerController } from './snapshot.ts'

const ready: AgentComputer = { state: 'ready', can_start: true, can_control: true, processes: [] }
const minute = 60_000

/** A computer whose answers can be changed, and which counts what it was asked. */
function createComputer() {
  const answers = {
    computer: (): AgentComputer | Error => ready,
    start: (): AgentComputer | Error => ready,
    connect: (): ComputerConnection | Error => ({ state: 'ready', url: 'ws://a/vnc', expires_at: inMs(minute) }),
  }
  const calls = { computer: 0, start: 0, frame: 0, connect: 0 }
  const ask =
    <Name extends keyof typeof answers>(name: Name) =>
    async (): Promise<Exclude<ReturnType<(typeof answers)[Name]>, Error>> => {
      calls[name]++
      const answer = answers[name]()
      if (answer instanceof Error) throw answer
      return answer as never
    }
  const controller = createAgentComputerController({
    organizationId: 'org',
    agentId: 'agent',
    api: {
      computer: ask('computer'),
      start: ask('start'),
      connect: ask('connect'),
      frame: async () => {
        calls.frame++
        return new Blob(['picture'])
      },
    },
    pictures: { createUrl: () => `blob:${calls.frame}`, revokeUrl: () => undefined },
  })
  return { answers, calls, controller }
}

const inMs = (ms: number) => new Date(Date.now() + ms).toISOString()
const failure = (status: number, message = 'No.') => new TavApiError(message, { status })
const connected = (controller: AgentComputerController) => controller.getSnapshot().connection?.url !== undefined

beforeEach(() => {
  vi.useFakeTimers()
  return () => void vi.useRealTimers()
})

test('an address is renewed shortly before its end, and a failed renewal is tried again unseen', async () => {
  const { answers, calls, controller } = createComputer()
  await controller.open('browser', { preview: false })
  await controller.connect()
  await vi.advanceTimersByTimeAsync(54_000)
  expect(calls.connect).toBe(1)
  answers.connect = () => failure(503)
  await vi.advanceTimersByTimeAsync(1500)
  expect(calls.connect).toBe(2)
  expect(controller.getSnapshot()).toMatchObject({ connecting: false, connectionError: null })
  answers.connect = () => ({ state: 'ready', url: 'ws://b/vnc', expires_at: inMs(minute) })
  await vi.advanceTimersByTimeAsync(2000)
  expect(controller.getSnapshot()).toMatchObject({ connection: { url: 'ws://b/vnc' }, connectionError: null })
  expect(calls.frame).toBe(0)
  // Somebody waits for what the person has asked for.
  answers.connect = () => failure(503, 'Busy.')
  await controller.connect()
  expect(controller.getSnapshot()).toMatchObject({ connection: { url: 'ws://b/vnc' }, connectionError: 'Busy.' })
})

test('addresses that hardly last are not asked for without a pause', async () => {
  const { answers, calls, controller } = createComputer()
  answers.connect = () => ({ state: 'ready', url: 'ws://a/vnc', expires_at: inMs(3000) })
  await controller.open('browser', { preview: false })
  await controller.connect()
  await vi.advanceTimersByTimeAsync(10)
  expect(calls.connect).toBe(2)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(calls.connect).toBeLessThan(8)
})

test('a computer that prepares its address is asked again, and an address without a future is refused', async () => {
  const { answers, calls, controller } = createComputer()
  answers.connect = () => ({ state: 'starting' })
  await controller.open('browser', { preview: false })
  await controller.connect()
  await vi.advanceTimersByTimeAsync(4100)
  expect(calls.connect).toBe(3)
  expect(controller.getSnapshot().connecting).toBe(true)
  answers.connect = () => ({ state: 'ready', url: 'ws://a/vnc', expires_at: inMs(-1000) })
  await vi.advanceTimersByTimeAsync(2000)
  expect(controller.getSnapshot()).toMatchObject({
    connecting: false,
    connectionError: 'The computer connection expired. Connect again to continue.',
  })
})

test.for([
  ['a status that cannot be read', failure(503), true],
  ['a broken service', failure(500), true],
  ['a refusal', failure(403), false],
  ['a computer that stops', { ...ready, state: 'failed' }, false],
  ['control that is taken away', { ...ready, can_control: false }, false],
] as const)('%s: live control goes on: %s', async ([, answer, isLive]) => {
  const { answers, controller } = createComputer()
  await controller.open('browser', { preview: false })
  await controller.connect()
  answers.computer = () => answer
  await vi.advanceTimersByTimeAsync(2100)
  expect(connected(controller)).toBe(isLive)
  expect(controller.getSnapshot().computerControlDenied).toBe(answer instanceof Error && answer.status === 403)
})

test('why a start failed stays until the next one', async () => {
  const { answers, calls, controller } = createComputer()
  answers.computer = () => ({ ...ready, state: 'not_started' })
  answers.start = () => failure(503, 'No machine is free.')
  await controller.open('browser', { preview: false })
  await controller.start()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(controller.getSnapshot()).toMatchObject({ error: 'No machine is free.', starting: false })
  answers.start = () => ready
  await controller.start()
  expect(controller.getSnapshot().error).toBeNull()
  expect(calls.start).toBe(2)
})

test('a computer that runs after all has no failed start', async () => {
  const { answers, controller } = createComputer()
  answers.computer = () => ({ ...ready, state: 'not_started' })
  answers.start = () => failure(503)
  await controller.open('browser', { preview: false })
  await controller.start()
  answers.computer = () => ready
  await vi.advanceTimersByTimeAsync(2100)
  expect(controller.getSnapshot()).toMatchObject({ computer: ready, error: null })
})

test('whoever comes back to a computer that was starting finds it ready', async () => {
  const { answers, controller } = createComputer()
  answers.computer = () => ({ ...ready, state: 'starting' })
  await controller.open('browser', { preview: false })
  controller.setVisible(false)
  await vi.advanceTimersByTimeAsync(6 * minute)
  controller.setVisible(true)
  await vi.advanceTimersByTimeAsync(100)
  expect(controller.getSnapshot().paused).toBe(false)
  await vi.advanceTimersByTimeAsync(6 * minute)
  expect(controller.getSnapshot().paused).toBe(true)
  answers.computer = () => ready
  controller.activity()
  await vi.advanceTimersByTimeAsync(100)
  expect(controller.getSnapshot()).toMatchObject({ paused: false, computer: ready })
})

test('a start goes on while the person works in another program', async () => {
  const { answers, calls, controller } = createComputer()
  answers.computer = () => ({ ...ready, state: 'not_started' })
  answers.start = () => ({ ...ready, state: 'starting' })
  await controller.open('browser', { preview: false })
  const started = controller.start()
  for (const isVisible of [false, true, false]) {
    controller.setVisible(isVisible)
    expect(controller.getSnapshot().starting).toBe(true)
  }
  await started
  expect(controller.getSnapshot()).toMatchObject({ starting: false, computer: { state: 'starting' } })
  await vi.advanceTimersByTimeAsync(minute)
  expect(calls.computer).toBe(1)
})

test('nobody there: it pauses after five minutes, and goes on when the agent works', async () => {
  const { calls, controller } = createComputer()
  await controller.open('browser', { preview: false })
  await controller.connect()
  await vi.advanceTimersByTimeAsync(4 * minute)
  controller.activity()
  await vi.advanceTimersByTimeAsync(4 * minute)
  expect(connected(controller)).toBe(true)
  await vi.advanceTimersByTimeAsync(2 * minute)
  expect(controller.getSnapshot()).toMatchObject({ paused: true, connection: null })
  const asked = calls.computer
  await vi.advanceTimersByTimeAsync(minute)
  expect(calls.computer).toBe(asked)
  controller.setAgentWorking(true)
  await vi.advanceTimersByTimeAsync(100)
  expect(controller.getSnapshot().paused).toBe(false)
  expect(connected(controller)).toBe(true)
  await vi.advanceTimersByTimeAsync(20 * minute)
  expect(connected(controller)).toBe(true)
})

test('a window that nobody sees asks nothing, and keeps its connection for a while', async () => {
  const { calls, controller } = createComputer()
  await controller.open('browser', { preview: false })
  await controller.connect()
  controller.setVisible(false)
  const asked = { ...calls }
  await vi.advanceTimersByTimeAsync(30_000)
  expect(calls).toEqual(asked)
  controller.setVisible(true)
  await vi.advanceTimersByTimeAsync(100)
  expect(calls).toEqual({ ...asked, computer: asked.computer + 1 })
  controller.setVisible(false)
  await vi.advanceTimersByTimeAsync(minute)
  controller.setVisible(true)
  await vi.advanceTimersByTimeAsync(100)
  expect(calls.connect).toBe(asked.connect + 1)
  controller.setVisible(false)
  await vi.advanceTimersByTimeAsync(6 * minute)
  expect(connected(controller)).toBe(false)
})

test('without a connection still pictures are shown, and none where nobody looks at the screen', async () => {
  const { calls, controller } = createComputer()
  await controller.open('desktop')
  await vi.advanceTimersByTimeAsync(2100)
  expect(controller.getSnapshot().frame).toBe('blob:2')
  await controller.open('processes')
  await vi.advanceTimersByTimeAsync(2100)
  expect(calls.frame).toBe(2)
  controller.close()
  expect(controller.getSnapshot()).toMatchObject({ frame: null, paused: true })
})
