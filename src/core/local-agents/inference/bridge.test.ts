import { expect, onTestFinished, test } from 'vitest'
import { pause } from '#shared/clock.ts'
import { startHttpServer } from '../../testing/http-server.ts'
import { createInferenceBridge } from './bridge.ts'

test('an answer that is still coming is never cut off, and one that has stopped is', async () => {
  const service = await startHttpServer((_, response) => {
    void (async () => {
      for (let piece = 0; piece < 12; piece++) {
        response.write('on ')
        await pause(200)
      }
    })()
  })
  const { endpoint, token, close } = await createInferenceBridge({
    api: 'responses',
    model: 'large',
    forward: (_, signal) => fetch(service, { signal }),
    silenceLimitMs: 1_000,
  })
  onTestFinished(close)
  const { body } = await fetch(`${endpoint}/responses`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify({ model: 'large', input: [] }),
  })
  let heard = ''
  const listening = (async () => {
    for await (const piece of body!.pipeThrough(new TextDecoderStream())) heard += piece
  })()
  await expect(listening).rejects.toThrow('terminated')
  expect(heard).toBe('on '.repeat(12))
})
