import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { failureKind } from '#bridge/wire.ts'
import { startHttpServer } from '../testing/http-server.ts'
import { createHttpClient } from './http-client.ts'
import { limitSilence } from './silence-limit.ts'

test('a file may take longer than the limit while it still comes, and ends when it no longer does', async () => {
  const origin = await startHttpServer(async (request, response) => {
    for (let piece = 0; piece < 5; piece++) {
      response.write('x')
      await pause(300)
    }
    if (request.url === '/whole') response.end()
  })
  const read = async (path: string) => {
    const silence = limitSilence(1000)
    const answer = await createHttpClient().fetch(origin + path, { signal: silence.signal })
    return silence.heard(answer).text().finally(silence.end)
  }
  const [whole, broken] = await Promise.all([read('/whole'), read('/broken').catch(failureKind)])
  expect(whole).toBe('xxxxx')
  expect(broken).toBe('timeout')
})
