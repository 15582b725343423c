import { describe, expect, test } from 'vitest'
import { findLocalAgentMentions, splitLocalAgentMentions } from '#shared/local-agents/mentions.ts'
import { createEchoGuard, findMentions, padInsertion } from './mention-text.ts'

const first = '0f8fad5b-d9cb-469f-a165-70867728950e'
const second = '7c9e6679-7425-40de-944b-e07fc1f90ae7'

test.each([
  ['@ledger and\n@front_desk-2', undefined, ['ledger', 'front_desk-2']],
  ['write to me@ledger.com (@ledger)', undefined, []],
  ['@ledger, please', undefined, ['ledger']],
  ['@über', undefined, ['über']],
  ['请@ledger 和你、@小明, 邮箱me@ledger', undefined, ['ledger', '小明']],
  ['a @ledger', 2, ['ledger']],
  ['a @ledger', 3, []],
  ['a @ledger', 9, []],
  ['a @ledger ', 10, ['ledger']],
])('%j with the caret at %j mentions %j', (text, caret, slugs) => {
  expect(findMentions(text, caret).map(({ slug }) => slug)).toEqual(slugs)
})

test.each([
  [`@local-${first} run the tests`, [first], 'run the tests'],
  [`ask @local-${second}\t@local-${first} @local-${second}`, [second, first], 'ask '],
  [`@local-${first}\nnext line`, [first], '\nnext line'],
  [`@local-${first}, or @local-${first.toUpperCase()}`, [], `@local-${first}, or @local-${first.toUpperCase()}`],
])('%j goes to %j', (text, recipients, message) => {
  expect(splitLocalAgentMentions(text)).toEqual({ recipients, message })
})

test('a mention of a local agent tells where its own text and its blank end', () => {
  const text = `to @local-${first} hi`
  expect(findLocalAgentMentions(text)).toEqual([
    { slug: `local-${first}`, agentId: first, start: 3, end: 46, after: 47 },
  ])
  expect(findLocalAgentMentions(text, 46)).toEqual([])
  expect(findLocalAgentMentions(text, 47)).toHaveLength(1)
})

test.each([
  ['word', true, false, false, ' word', 1],
  [', then', true, false, false, ', then', 0],
  [', then', true, false, true, ' , then', 1],
  ['word', false, true, false, 'word ', 0],
  ['word', true, true, false, ' word ', 1],
  [' word ', true, true, true, ' word ', 0],
  ['', true, true, false, '', 0],
])('%j after a chip %j, before one %j, local %j is padded to %j', (text, after, before, local, padded, leading) => {
  expect(padInsertion(text, after, before, local)).toEqual({ text: padded, leading })
})

describe('the echo guard', () => {
  test('passes over echoes in their order, also when some are left out', () => {
    const guard = createEchoGuard('')
    expect(['a', 'ab', 'abc', 'abc'].map((text) => guard.edited(text))).toEqual([true, true, true, false])
    expect(['a', 'abc', 'abc'].map((text) => guard.received(text))).toEqual([false, false, false])
    expect(guard.received('ab')).toBe(true)
  })

  test('takes a text from outside, which is then no edit', () => {
    const guard = createEchoGuard('old')
    expect(guard.received('old')).toBe(false)
    expect(guard.edited('old one')).toBe(true)
    expect(guard.received('')).toBe(true)
    expect(guard.edited('')).toBe(false)
    expect(guard.received('old one')).toBe(true)
  })
})
