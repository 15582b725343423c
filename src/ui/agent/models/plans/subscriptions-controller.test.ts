import { expect, onTestFinished, test, vi } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import type { SubscriptionState } from '#ui/state/api/records.ts'
import { createSubscriptionsController } from './subscriptions-controller.ts'

const platform: SubscriptionState = { available: true, version: 1, selection_ready: true, selection: null }
const onPlan = (profile_id: string): SubscriptionState => ({
  ...platform,
  selection: { provider: 'anthropic', model: 'opus', profile_id },
})

let lastAgent = 0

function open(answers: readonly (SubscriptionState | Error)[]) {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const reads: (string | undefined)[] = []
  const onModelApplied = vi.fn()
  const onPlanChosen = vi.fn()
  const controller = createSubscriptionsController({
    api: {
      sidebar: {
        async subscriptions({ refreshProvider }) {
          reads.push(refreshProvider)
          const answer = answers[Math.min(reads.length, answers.length) - 1]!
          if (answer instanceof Error) throw answer
          return answer
        },
        updateSubscriptions: async () => ({ pending: true, profile_id: 'work' }),
      },
      agents: { share: () => Promise.reject(new Error('Nobody asked')) },
    },
    scope: { userId: 'user_1', organizationId: 'org_1', agentId: `agent_${++lastAgent}` },
    onPlanChosen,
    onModelApplied,
  })
  onTestFinished(controller.close)
  return { controller, reads, onPlanChosen, onModelApplied }
}

const starting = new TavApiError('Starting', { status: 503, body: { code: 'gateway_starting' } })

test('a change is followed over a failed list of models and a starting agent, until the chosen account shows', async () => {
  const refused = new TavApiError('No models', { status: 500 })
  const { controller, reads, onModelApplied } = open([platform, refused, starting, onPlan('home'), onPlan('work')])
  await controller.load()
  const selected = controller.select('anthropic', 'opus')
  await vi.advanceTimersByTimeAsync(0)
  expect(await controller.refreshModels('anthropic')).toBe(false)
  expect(controller.getSnapshot()).toMatchObject({ pending: true, error: null })
  await vi.advanceTimersByTimeAsync(4000)
  expect(onModelApplied).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(2000)
  expect(await selected).toBe(true)
  expect(onModelApplied).toHaveBeenCalledOnce()
  expect(reads).toEqual([undefined, 'anthropic', undefined, undefined, undefined])
  await vi.advanceTimersByTimeAsync(10_000)
  expect(reads).toHaveLength(5)
})

test('a starting agent is a failure while no change waits for it, and closing ends a wait', async () => {
  const { controller, reads, onPlanChosen } = open([starting, platform])
  await controller.load()
  expect(controller.getSnapshot()).toMatchObject({ pending: false, error: 'Starting' })
  await controller.load()
  const selected = controller.select('anthropic', 'opus')
  await vi.advanceTimersByTimeAsync(0)
  // The plan will count all the same.
  expect(onPlanChosen).toHaveBeenCalledOnce()
  controller.close()
  expect(await selected).toBe(false)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(reads).toHaveLength(2)
})

test('the error of a lost read goes with the next one that succeeds', async () => {
  const signingIn = { ...platform, login: { id: 'login_1', done: false, pending: true } } as SubscriptionState
  const { controller } = open([signingIn, new Error('Lost.'), signingIn])
  await controller.load()
  await vi.advanceTimersByTimeAsync(2000)
  expect(controller.getSnapshot().error).toBe('Lost.')
  await vi.advanceTimersByTimeAsync(2000)
  expect(controller.getSnapshot().error).toBeNull()
})
