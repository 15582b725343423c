import { describe, expect, it } from 'vitest'
import { formatFieldValue, type ValueField } from './field-value.ts'
import { currencySymbol, formatBytes, formatCount, formatDuration, formatUnitValue } from './numbers.ts'
import { formatCalendarDate, formatFullTimestamp, formatRelativeTime, formatTimestamp } from './times.ts'
import { fillCountTemplate, joinWithAnd, withFullStop } from './words.ts'

const readAt = '2026-06-10T09:14:00Z'

describe('numbers', () => {
  it.each([
    [12.34, '12.3 ms'],
    [999.6, '1000 ms'],
    [1500, '1.5 s'],
    [42_000, '42 s'],
    [59_999, '60 s'],
    [65_000, '1m 5s'],
    [120_000, '2m'],
    [3_600_000, '1h'],
    [7_380_000, '2h 3m'],
    [100_800_000, '1d 4h'],
  ])('says %d ms as %s', (value, text) => expect(formatDuration(value)).toBe(text))

  it.each([
    [0, '0 B'],
    [1023.6, '1024 B'],
    [1536, '1.5 KB'],
    [102_400, '100 KB'],
    [5 * 1024 ** 5, '5120 TB'],
  ])('says %d bytes as %s', (value, text) => expect(formatBytes(value)).toBe(text))

  it('groups, rounds and signs', () => {
    expect(formatCount(1234.567)).toBe('1,234.57')
    expect(formatCount(-1234)).toBe('−1,234')
    expect(formatUnitValue(-0.04, { kind: 'percent' })).toBe('0%')
    expect(formatUnitValue(-12.34, { kind: 'percent' })).toBe('−12.3%')
    expect(formatUnitValue(-1234.5, { kind: 'currency', code: 'USD' })).toBe('−$1,234.50')
    expect(formatUnitValue(0, { kind: 'duration', base: 's' })).toBe('0 s')
    expect(formatUnitValue(1, { kind: 'custom', one: 'seat', suffix: 'seats' })).toBe('1 seat')
    expect([currencySymbol('USD'), currencySymbol('EUR'), currencySymbol('CHF')]).toEqual(['$', '€', 'CHF'])
  })
})

describe('times', () => {
  it('leaves out the day that is the day of reading', () => {
    expect(formatTimestamp('2026-06-10T00:05:00Z', readAt, 'UTC')).toBe('12:05 AM')
    expect(formatTimestamp('2026-06-10T00:05:09Z', readAt, 'UTC', true, true)).toBe('Jun 10, 12:05:09 AM')
    expect(formatTimestamp('2025-03-04T09:05:00Z', readAt, 'UTC')).toBe('Mar 4, 2025, 9:05 AM')
    // The same moment belongs to another day elsewhere.
    expect(formatTimestamp('2026-06-09T23:00:00Z', readAt, 'Asia/Kathmandu')).toBe('4:45 AM')
    expect(formatTimestamp(readAt, readAt, 'Mars/Olympus_Mons')).toBe('9:14 AM')
    expect(formatFullTimestamp(readAt, 'UTC')).toBe('Jun 10, 2026, 9:14 AM')
    expect(formatCalendarDate('2027-01-01', readAt)).toBe('Jan 1, 2027')
  })

  it.each([
    [89, 'just now'],
    [90, '2 min ago'],
    [7200, '2 h ago'],
    [86_400, '1 day ago'],
    [-172_800, 'in 2 days'],
    [45 * 86_400, 'Apr 26'],
  ])('says %d seconds ago as %s', (seconds, text) => {
    expect(formatRelativeTime(Date.parse(readAt) - seconds * 1000, readAt, 'UTC')).toBe(text)
  })
})

it('fills the wording of an agent', () => {
  const noun = { one: 'row', many: 'rows' }
  expect(fillCountTemplate('Apply {n} {noun}', 1, noun)).toBe('Apply 1 row')
  expect(fillCountTemplate('Apply {n} {noun}', 1200, noun)).toBe('Apply 1,200 rows')
  expect(fillCountTemplate('Apply {n} {noun}', 0, noun)).toBe('Apply rows')
  expect(joinWithAnd(['a', 'b', 'c'])).toBe('a, b and c')
  expect(joinWithAnd(['a', 'b', 'c', 'd', 'e'])).toBe('a, b, c, d and 1 more')
  expect([withFullStop('too large'), withFullStop('and so on…')]).toEqual(['too large.', 'and so on…'])
})

it.each<[unknown, ValueField, string]>([
  [null, { type: 'text' }, '–'],
  [48_213, { type: 'number', role: 'id' }, '48213'],
  [{ labels: [] }, { type: 'labels' }, '–'],
  [{ added: 1230, removed: 9 }, { type: 'diff_size' }, '+1,230 −9'],
  [{ values: [null, 3, 5, null] }, { type: 'sparkline' }, '3 to 5'],
  [{ done: 3, total: 4 }, { type: 'progress' }, '3 of 4'],
  [{ done: 75, total: 100 }, { type: 'progress' }, '75%'],
  [{ url: 'https://a.example/b?c=1#d' }, { type: 'url' }, 'a.example/b'],
  [{ status: 'Open', tone: 'warn', detail: 'At risk' }, { type: 'status' }, 'Open (At risk)'],
])('writes %j as text', (value, field, text) => {
  expect(formatFieldValue(value as never, field, readAt)).toBe(text)
})
