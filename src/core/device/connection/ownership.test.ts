import { expect, test } from 'vitest'
import { pause } from '#shared/clock.ts'
import type { OwnedDevice } from './owned-device.ts'
import { createOwnership } from './ownership.ts'

const deviceOf = (lifetime: AbortController) => ({ lifetime, lease: { drop: async () => undefined } }) as OwnedDevice

test('a device takes the place of another as a whole, unless it was overtaken', async () => {
  const ownership = createOwnership(async () => undefined)
  const first = await ownership.attempt(async (lifetime) => deviceOf(lifetime))
  const failed = ownership.attempt(async () => Promise.reject(new Error('Offline')))
  await expect(failed).rejects.toThrow('Offline')
  expect([ownership.device, first!.lifetime.signal.aborted]).toEqual([first, false])

  const second = await ownership.attempt(async (lifetime) => deviceOf(lifetime))
  expect([ownership.device, first!.lifetime.signal.aborted]).toEqual([second, true])

  // It does not notice that somebody signs out meanwhile.
  const late = ownership.attempt(async (lifetime) => {
    await pause(10)
    return deviceOf(lifetime)
  })
  const ended = ownership.endAttempt(new Error('Signed out'))
  expect(ownership.letGo(new Error('Signed out'))).toBe(second)
  await expect(late).rejects.toThrow('Signed out')
  await ended
  expect([ownership.device, ownership.isAttempting, second!.lifetime.signal.aborted]).toEqual([null, false, true])
})
