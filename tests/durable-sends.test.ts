import { expect, test } from 'vitest'
import { runSends } from './support/send-run.ts'

test('messages arrive exactly once, whatever goes wrong in between', { timeout: 180_000 }, async () => {
  expect(await runSends(20)).toMatchObject({ sent: 20, lost: [], double: [], shownTwice: [] })
})
