import { expect, test } from 'vitest'
import type { DeviceControlOperation } from '../api/records.ts'
import { pollControlOperation } from './poll-control-operation.ts'

const api = (states: readonly object[]) => {
  const operations = states.map((state): DeviceControlOperation => ({ id: 'op', state: 'completed', ...state }))
  return {
    create: async () => operations.shift()!,
    read: async () => operations.shift() ?? { id: 'op', state: 'queued' },
  }
}
const { signal } = new AbortController()

test('an operation is followed until it is over, clean-up included, or for 60 reads', async () => {
  const seen: string[] = []
  const states = [
    { state: 'queued' },
    { state: 'claimed' },
    { end: { status: 'cleanup_pending' } },
    { end: { status: 'ended' } },
  ]
  const last = await pollControlOperation(
    {},
    api(states),
    signal,
    ({ state }) => seen.push(state),
    async () => undefined,
  )
  expect(last).toMatchObject({ end: { status: 'ended' } })
  expect(seen).toEqual(['queued', 'claimed', 'completed', 'completed'])

  let count = 0
  const stuck = pollControlOperation(
    {},
    api([{ state: 'queued' }]),
    signal,
    () => count++,
    async () => undefined,
  )
  expect(await stuck).toMatchObject({ state: 'queued' })
  expect(count).toBe(61)
})

test('an abort during a pause ends the poll with its reason', async () => {
  const controller = new AbortController()
  const poll = pollControlOperation({}, api([{ state: 'queued' }]), controller.signal, () => controller.abort('left'))
  await expect(poll).rejects.toBe('left')
})
