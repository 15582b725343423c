import { expect, test } from 'vitest'
import {
  formatClock,
  formatClockOrDay,
  formatDay,
  formatShortAge,
  formatTimeFromNow,
  relativeTimeText,
} from './times.ts'
import { readableFileName } from './file-name.tsx'
import { homeShortPath } from './home-path.ts'

const now = Date.parse('2026-06-14T12:00:00Z')
const minutesAgo = (minutes: number) => new Date(now - minutes * 60_000).toISOString()

test.each([
  [null, null],
  ['soon', null],
  [minutesAgo(-5), 'now'],
  [minutesAgo(0.9), 'now'],
  [minutesAgo(1), '1m'],
  [minutesAgo(59), '59m'],
  [minutesAgo(89), '1h'],
  [minutesAgo(90), '2h'],
  [minutesAgo(23 * 60), '23h'],
  [minutesAgo(36 * 60), '2d'],
])('the short age of %s is %s', (time, age) => {
  expect(formatShortAge(time, now)).toBe(age)
})

test('a time from now is told in words', () => {
  expect(formatTimeFromNow(undefined, now)).toBeNull()
  expect(formatTimeFromNow(minutesAgo(5), now)).toBe('5 minutes ago')
  expect(formatTimeFromNow(minutesAgo(-0.9), now)).toBe('this minute')
  expect(formatTimeFromNow(minutesAgo(-120), now)).toBe('in 2 hours')
  expect(formatTimeFromNow(minutesAgo(24 * 60), now)).toBe('yesterday')
})

test('a time of another day is told by its date', () => {
  expect(relativeTimeText(minutesAgo(0.5), now)?.text).toBe('now')
  expect(relativeTimeText(minutesAgo(5), now)).toMatchObject({ kind: 'relative', text: '5 minutes ago' })
  expect(relativeTimeText(minutesAgo(25 * 60), now)?.kind).toBe('absolute')
  expect(relativeTimeText('soon', now)).toBeNull()
  expect(formatClockOrDay(now, now)).toBe(formatClock(now))
  expect(formatClockOrDay(minutesAgo(25 * 60), now)).toBe(formatDay(minutesAgo(25 * 60)))
  expect(formatClockOrDay('soon', now)).toBe('')
})

test.each([
  ['/Users/ada/Code/booking', '~/Code/booking'],
  ['/home/ada', '~'],
  ['D:\\Users\\Ada Holm\\Desktop', '~\\Desktop'],
  ['c:/Users/ada/x', '~/x'],
  ['/srv/home/ada', '/srv/home/ada'],
  ['/homes/ada', '/homes/ada'],
])('%s is shown as %s', (path, short) => {
  expect(homeShortPath(path)).toBe(short)
})

test.each([
  ['Holiday\u202egpj.exe', 'Holidaygpj.exe'],
  ['a\u2066b\u2069\u200b.pdf\n', 'ab.pdf'],
  ['علی\u200cرضا 👩🏽\u200d💻 ⚙\ufe0f.png'],
])('the name of the file %j hides nothing', (name, readable = name) => {
  expect(readableFileName(name)).toBe(readable)
})
