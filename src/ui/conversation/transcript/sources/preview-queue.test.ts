import { expect, test, vi } from 'vitest'
import { TavApiError } from '#shared/api-error.ts'
import type { Clock } from '#shared/clock.ts'
import { createPreviewCache } from './preview-cache.ts'
import { fetchPreviewQueued, type SourcePreview } from './preview-queue.ts'

const signal = new AbortController().signal
const turn = () => new Promise<void>((resolve) => void setTimeout(resolve))

test('two previews are fetched at a time, and who gives up leaves the line', async () => {
  const answers = new Map<string, (preview: SourcePreview) => void>()
  const fetch = (address: string) => new Promise<SourcePreview>((resolve) => answers.set(address, resolve))
  const third = new AbortController()
  const first = fetchPreviewQueued(fetch, 'a', signal)
  void fetchPreviewQueued(fetch, 'b', signal)
  const given = fetchPreviewQueued(fetch, 'c', third.signal)
  void fetchPreviewQueued(fetch, 'd', signal)
  await turn()
  expect([...answers.keys()]).toEqual(['a', 'b'])
  third.abort()
  await expect(given).rejects.toThrow()
  answers.get('a')!({ title: 'A' })
  await expect(first).resolves.toEqual({ title: 'A' })
  await turn()
  expect([...answers.keys()]).toEqual(['a', 'b', 'd'])
  for (const answer of answers.values()) answer({})
  await turn()
})

test.each([
  [[503, 502, 500], [2000, 4000, 8000], 'A'],
  [[429], [60_000], 'A'],
  [[404], [], null],
  [[500, 500, 500, 500], [2000, 4000, 8000], null],
])('after %j it waits %j', async (failures, delays, title) => {
  const waits: number[] = []
  const clock: Clock = {
    now: () => 0,
    random: () => 0,
    after(ms, callback) {
      waits.push(ms)
      queueMicrotask(callback)
      return () => undefined
    },
  }
  const left = [...failures]
  const fetch = async () => {
    const status = left.shift()
    if (status) throw new TavApiError('No', { status })
    return { title: 'A' }
  }
  const preview = await fetchPreviewQueued(fetch, 'x', signal, clock).catch(() => null)
  expect(waits).toEqual(delays)
  expect(preview?.title ?? null).toBe(title)
})

test('readers share a preview for a minute, and the last one to leave ends its fetch', async () => {
  let time = 0
  const signals: AbortSignal[] = []
  const fetch = vi.fn(async (address: string, run?: AbortSignal) => {
    signals.push(run!)
    if (address === 'slow') await new Promise((_, reject) => run!.addEventListener('abort', reject))
    return { title: address }
  })
  const cache = createPreviewCache(fetch, () => time)
  const first = cache.read('a')
  const second = cache.read('a')
  first.release()
  await expect(second.preview).resolves.toEqual({ title: 'a' })
  time = 59_000
  await cache.read('a').preview
  expect(fetch).toHaveBeenCalledTimes(1)
  time = 60_000
  await cache.read('a').preview
  expect(fetch).toHaveBeenCalledTimes(2)

  const slow = cache.read('slow')
  await turn()
  slow.release()
  await expect(slow.preview).rejects.toBeDefined()
  expect(signals.at(-1)?.aborted).toBe(true)
})
