import { expect, test } from 'vitest'
import { createTestClock } from '../delivery/test-clock.ts'
import { revealMessages } from './reveal-messages.ts'
import type { PresentedMessage } from './types.ts'

const row = (text: string, change: Partial<PresentedMessage> = {}): PresentedMessage => ({
  id: 'a',
  role: 'assistant',
  text,
  revealText: true,
  ...change,
})
const user: PresentedMessage = { id: 'u', role: 'user', text: 'Hi' }

function start(animate = true) {
  const clock = createTestClock()
  let shown: readonly PresentedMessage[] = []
  const reveal = revealMessages(
    clock,
    (messages) => (shown = messages),
    () => animate,
  )
  const present = (...rows: PresentedMessage[]) => (shown = reveal.present(rows))
  return { clock, reveal, present, text: () => shown.at(-1)!.text, shown: () => shown }
}

test('a text appears within about 800 ms and leaves other rows alone', () => {
  const { clock, present, text, shown } = start()
  present(user, row('x'.repeat(800)))
  expect(text()).toBe('')
  clock.advance(16)
  expect(text()).toHaveLength(16)
  expect(shown()[1]!.streaming).toBe(true)
  expect(shown()[0]).toBe(user)
  clock.advance(800)
  expect(text()).toHaveLength(800)
  expect(shown()[1]!.streaming).toBeUndefined()
  const ticks = clock.waits.length
  clock.advance(1000)
  expect(clock.waits).toHaveLength(ticks)
})

test('no character is cut in two', () => {
  const { clock, present, text } = start()
  const family = '👨‍👩‍👧'
  present(row(family + family))
  clock.advance(16)
  expect(text()).toBe(family + family.repeat(text().length > family.length ? 1 : 0))
})

test('an edited text, an asleep page and reduced motion show everything at once', () => {
  const edited = start()
  edited.present(row('One two three'))
  edited.present(row('Another text'))
  expect(edited.text()).toBe('Another text')

  const still = start(false)
  still.present(row('One two three'))
  expect(still.text()).toBe('One two three')
  expect(still.clock.waits).toEqual([])
})

test('a message and its only text part appear in step', () => {
  const { clock, present, shown } = start()
  const text = 'x'.repeat(400)
  present(row(text, { schema_version: 1, parts: [{ id: 'p', type: 'text', text }] }))
  clock.advance(160)
  const [message] = shown()
  expect(message!.text.length).toBeGreaterThan(0)
  expect(message!.parts).toMatchObject([{ text: message!.text }])
})

test('what was cut short by a stop is whole afterwards', () => {
  const { present, reveal, text } = start()
  const message = row('One two three')
  present(message)
  reveal.dispose()
  reveal.resume()
  present(message)
  expect(text()).toBe('One two three')
})
