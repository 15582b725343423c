import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { pollWhileVisible } from './poll-while-visible.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('one round at a time, also after failures, and only while the page can be seen', async () => {
  let isHidden = false
  let finish = () => {}
  const task = vi.fn(() => new Promise<void>((_, reject) => (finish = () => reject(new Error('offline')))))
  const delay = vi.fn(() => 100)
  const stop = pollWhileVisible(task, delay, () => isHidden)
  expect(task).toHaveBeenCalledTimes(1)

  await vi.advanceTimersByTimeAsync(1000)
  expect(task).toHaveBeenCalledTimes(1)

  finish()
  await vi.advanceTimersByTimeAsync(100)
  expect(task).toHaveBeenCalledTimes(2)

  isHidden = true
  finish()
  await vi.advanceTimersByTimeAsync(250)
  expect(task).toHaveBeenCalledTimes(2)
  expect(delay).toHaveBeenCalledTimes(4)

  isHidden = false
  await vi.advanceTimersByTimeAsync(50)
  expect(task).toHaveBeenCalledTimes(3)
  stop()
})

test('stopping aborts the running task and starts no further round', async () => {
  const signals: AbortSignal[] = []
  const stop = pollWhileVisible(
    async (signal) => void signals.push(signal),
    100,
    () => false,
  )
  stop()
  await vi.advanceTimersByTimeAsync(1000)
  expect(signals.map((signal) => signal.aborted)).toEqual([true])
  expect(vi.getTimerCount()).toBe(0)
})
