import { expect, test } from 'vitest'
import { runSends } from './support/send-run.ts'

test('220 messages arrive exactly once, whatever goes wrong in between', async () => {
  const { sent, lost, double, shownTwice, troubles } = await runSends(220)
  console.log(`Sent ${sent}, lost ${lost.length}, double ${double.length}, shown twice ${shownTwice.length}`)
  console.table(troubles)
  expect({ lost, double, shownTwice }).toEqual({ lost: [], double: [], shownTwice: [] })
})
