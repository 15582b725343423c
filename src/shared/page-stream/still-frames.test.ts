import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStillFrames } from './still-frames.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a caret that blinks does not blur the still, also when taking it brought another picture', async () => {
  const deliver = vi.fn()
  const stills = createStillFrames({ capture: () => Promise.resolve('still'), deliver })
  const showsAfter = async (ms: number, frame: string) => {
    await vi.advanceTimersByTimeAsync(ms)
    return stills.observe(frame)
  }
  expect(await showsAfter(0, 'caret')).toBe(true)
  expect(await showsAfter(50, 'no caret')).toBe(true)
  expect(await showsAfter(300, 'caret')).toBe(true)
  await vi.advanceTimersByTimeAsync(1000)
  expect(deliver).toHaveBeenCalledOnce()
  // On a busy machine they come late and close together.
  expect(await showsAfter(0, 'scaled')).toBe(false)
  expect(await showsAfter(90, 'caret')).toBe(false)
  expect(await showsAfter(30, 'no caret')).toBe(false)
  expect(await showsAfter(90, 'motion')).toBe(true)
})
