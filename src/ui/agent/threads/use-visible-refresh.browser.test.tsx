import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from '#ui/base/kit/testing/render.tsx'
import { useVisibleRefresh } from './use-visible-refresh.ts'

test('what cannot be read is asked for less and less often, until it can be read again', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const load = vi.fn<() => Promise<string>>().mockRejectedValue(new Error('No access'))
  function Card() {
    const { data, retry } = useVisibleRefresh({ load, needsRefresh: () => true, periodMs: 2000 })
    return <button onClick={retry}>{data}</button>
  }
  render(<Card />)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(load).toHaveBeenCalledTimes(3)
  await vi.advanceTimersByTimeAsync(110_000)
  expect(load).toHaveBeenCalledTimes(6)
  load.mockResolvedValue('Running')
  document.querySelector('button')!.click()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(document.body.textContent).toContain('Running')
  expect(load).toHaveBeenCalledTimes(12)
})
