import { expect, test } from 'vitest'
import { pause } from '#shared/clock.ts'
import { createQuitTracker } from './quit-tracker.ts'

test('quits once everything tracked has settled, also what was begun meanwhile', async () => {
  const tracker = createQuitTracker()
  const steps: string[] = []
  const step = (name: string, ms: number) => pause(ms).then(() => steps.push(name))
  const quit = Promise.withResolvers<void>()
  let cancelled = 0
  const ask = () =>
    tracker.beforeQuit(
      { cancel: () => cancelled++ },
      async () => {
        void tracker.track(Promise.reject(new Error('ignored')))
        await step('work', 10)
        void tracker.track(step('late', 20))
      },
      quit.resolve,
    )
  void tracker.track(step('before', 20))
  ask()
  ask()
  expect(tracker.isQuitting).toBe(true)
  await quit.promise
  expect(steps).toEqual(['work', 'before', 'late'])
  expect(cancelled).toBe(2)
  ask()
  expect(cancelled).toBe(2)
})

test('a declined quit can be asked for again', async () => {
  const tracker = createQuitTracker()
  const answers = [false, true]
  const request = { cancel: () => undefined }
  const quit = Promise.withResolvers<void>()
  const ask = () =>
    tracker.beforeQuit(
      request,
      async () => undefined,
      quit.resolve,
      async () => answers.shift()!,
    )
  ask()
  await pause(1)
  expect(tracker.isQuitting).toBe(false)
  ask()
  await quit.promise
})
