import { expect, onTestFinished, test } from 'vitest'
import { startLoopbackServer } from './loopback-server.ts'

test('whoever does not know the key gets nothing, since an answer may cost the person money', async () => {
  const { port, token, close } = await startLoopbackServer({
    path: '/responses',
    requestTimeoutMs: 5_000,
    unavailable: 'No port',
    answer: async (_, response) => void response.end(),
    failed: (_, response) => void response.destroy(),
  })
  onTestFinished(close)
  const statusFor = async (key: string) =>
    (await fetch(`http://127.0.0.1:${port}/responses`, { headers: { authorization: `Bearer ${key}` } })).status
  expect([await statusFor(token), await statusFor('0'.repeat(64))]).toEqual([200, 403])
})
