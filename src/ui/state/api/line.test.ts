import { expect, test } from 'vitest'
import { createApiClient } from './api-client.ts'
import type { RequestBridge } from './bridge-transport.ts'

test('the line is back when the service answers, and not when it struggles', async () => {
  let answer: number | Error = 200
  const bridge: RequestBridge = {
    request: async () => {
      if (answer instanceof Error) throw answer
      return { status: answer, headers: {}, body: new Uint8Array() }
    },
  }
  // The page has several clients, each with an object of its own around the same bridge.
  const [one, other] = [createApiClient(bridge), createApiClient({ ...bridge })]
  let count = 0
  const forget = one.conversations.onLineBack(() => count++)
  const cut = Object.assign(new Error('fetch failed'), { kind: 'network' })
  for (const [next, expected] of [
    [200, 0],
    [cut, 0],
    [503, 0],
    [404, 1],
    [200, 1],
    [cut, 1],
    [200, 2],
  ] as const) {
    answer = next
    await other.me().catch(() => undefined)
    expect(count).toBe(expected)
  }
  forget()
  answer = cut
  await other.me().catch(() => undefined)
  answer = 200
  await other.me().catch(() => undefined)
  expect(count).toBe(2)
})
