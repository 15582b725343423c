import { expect, test } from 'vitest'
import {
  isAnyText,
  isCalendarDate,
  isCount,
  isHttpsUrl,
  isIdText,
  isInferenceList,
  isMonth,
  isNumberFormat,
  isText,
  isTimestamp,
  isWebUrl,
} from './checks.ts'

const time = '2024-02-29T23:59:59'
const inference = { text: 'A', evidence: 'B', more: 1 }

test.each<[check: (value: unknown) => boolean, accepted: unknown[], refused: unknown[]]>([
  [(value) => isText(value, 200), ['😀'.repeat(200)], ['😀'.repeat(201), 'a'.repeat(201), '   ', '', 5, null]],
  [(value) => isAnyText(value, 3), ['   ', '', '😀😀😀'], ['😀😀😀😀', undefined]],
  [(value) => isIdText(value), ['😀'.repeat(64), 'a'.repeat(256)], ['😀'.repeat(64) + 'a', '€'.repeat(86), ' ']],
  [isCount, [0, 1.0, 2 ** 60], [1.5, -1, '1', Infinity]],
  [isCalendarDate, ['2024-02-29'], ['2023-02-29', '2024-13-01', '2024-00-10', '2024-2-29', '2024-02-29T']],
  [isMonth, ['2023-12'], ['2023-13', '2023-00']],
  [
    isTimestamp,
    [`${time}Z`, `${time}z`, `${time}.123456789+23:59`],
    [time, '2024-02-29T23:59Z', `${time}+24:00`, `${time}.1234567890Z`, '2024-02-29t10:00:00Z', '2023-02-29T10:00:00Z'],
  ],
  [isHttpsUrl, ['https://a.example/ü'], ['HTTPS://a.example', 'http://a.example', 'https://a@b.example', 'https://']],
  [
    (value) => isWebUrl(value),
    ['HTTPS://a.example', 'http://a.example'],
    ['https://a.example/a b', 'https://a.example\\b', 'https://:a@b.example', 'ftp://a.example'],
  ],
  [(value) => isInferenceList(value, 'open'), [[inference], []], [Array(4).fill(inference), [{ text: 'A' }]]],
  [(value) => isInferenceList(value, 'closed'), [[{ text: 'A', evidence: 'B', tone: 'bad' }]], [[inference]]],
  [
    isNumberFormat,
    [
      { kind: 'currency', code: 'EUR' },
      { kind: 'custom', suffix: 'x' },
    ],
    [
      { kind: 'currency', code: 'eur' },
      { kind: 'duration', base: 'min' },
      { kind: 'count', code: 'EUR' },
      { kind: 'custom' },
      { kind: 'custom', suffix: 'x', one: null },
    ],
  ],
])('%o', (check, accepted, refused) => {
  for (const value of accepted) expect([value, check(value)]).toEqual([value, true])
  for (const value of refused) expect([value, check(value)]).toEqual([value, false])
})
