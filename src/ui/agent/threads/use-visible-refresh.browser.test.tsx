import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from '#ui/base/kit/testing/render.tsx'
import { useVisibleRefresh } from './use-visible-refresh.ts'

test('what cannot be read is asked for less and less often', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const load = vi.fn<() => Promise<string>>().mockRejectedValue(new Error('No access'))
  function Card() {
    return useVisibleRefresh({ load, needsRefresh: (data) => data === null, periodMs: 2000 }).data
  }
  render(<Card />)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(load).toHaveBeenCalledTimes(3)
  await vi.advanceTimersByTimeAsync(110_000)
  expect(load).toHaveBeenCalledTimes(6)
  load.mockResolvedValue('Running')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(document.body.textContent).toContain('Running')
})
