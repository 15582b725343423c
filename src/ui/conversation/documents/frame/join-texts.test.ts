import { expect, test } from 'vitest'
import { joinTexts } from './join-texts.ts'

const base = 'one\n\ntwo\n\nthree\n\nfour\n'

test.each([
  [
    'two places',
    'one, mine\n\ntwo\n\nthree\n\nfour\n',
    'one\n\ntwo\n\nfour, theirs\n',
    'one, mine\n\ntwo\n\nfour, theirs\n',
  ],
  ['two ends', `${base}\nmine\n`, `${base}\ntheirs\n`, `${base}\nmine\n\ntheirs\n`],
  ['one side only', base, 'one\n\nthree\n\nfour\n', 'one\n\nthree\n\nfour\n'],
  ['the same place', 'one\n\nmine\n\nthree\n\nfour\n', 'one\n\ntheirs\n\nthree\n\nfour\n', null],
])('joins what two people changed: %s', (_, mine, theirs, both) => {
  expect(joinTexts(base, mine, theirs)).toBe(both)
})
