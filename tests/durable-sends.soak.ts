import { expect, test } from 'vitest'
import { runSends, type SendRunCounts } from './support/send-run.ts'

const total = Number(process.env.QUILLMAR_SOAK_COUNT ?? 220)
/** A window of its own for so many, since people seldom write more on a day. */
const perWindow = 250
const windowsAtOnce = 6

test(`${total} messages arrive exactly once, whatever goes wrong in between`, async () => {
  const start = performance.now()
  const counts: SendRunCounts[] = []
  let begun = 0
  const send = async () => {
    while (begun < total) {
      const count = Math.min(perWindow, total - begun)
      begun += count
      counts.push(await runSends(count))
      const minutes = ((performance.now() - start) / 60_000).toFixed(1)
      const sent = counts.reduce((sum, run) => sum + run.sent, 0)
      const [lost, double, shownTwice] = (['lost', 'double', 'shownTwice'] as const).map((what) =>
        counts.flatMap((run) => run[what]),
      )
      console.log(`${minutes} min: sent ${sent}`, { lost, double, shownTwice })
    }
  }
  await Promise.all(Array.from({ length: windowsAtOnce }, send))
  const wrong = counts.flatMap(({ lost, double, shownTwice }) => [...lost, ...double, ...shownTwice])
  expect(wrong).toEqual([])
})
