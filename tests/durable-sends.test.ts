import { expect, test } from 'vitest'
import { runSends } from './support/send-run.ts'

test('messages arrive exactly once, whatever goes wrong in between', { timeout: 180_000 }, async () => {
  const { deliveryChecks, ...counts } = await runSends(20)
  expect(counts).toMatchObject({ sent: 20, lost: [], double: [], shownTwice: [] })
  // Otherwise nothing went wrong.
  expect(deliveryChecks).toBeGreaterThan(5)
})
