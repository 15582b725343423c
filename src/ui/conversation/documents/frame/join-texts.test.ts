import { expect, test } from 'vitest'
import { joinTexts } from './join-texts.ts'

const base = 'one\n\ntwo\n\nthree\n\nfour\n'
const list = '# Fees\n\n- harbour\n- fuel\n- crew\n'
const table = '| Port | Fee |\n| --- | --- |\n| Bergen | 40 |\n| Oslo | 55 |\n'
const code = '```sh\nmake\n\nmake install\n```\n\nDone.\n'

test.each([
  [
    'around each other',
    base,
    'one\n\ntwo, mine\n\nthree\n\nfour\n',
    'one, theirs\n\ntwo\n\nfour, theirs\n',
    'one, theirs\n\ntwo, mine\n\nfour, theirs\n',
  ],
  ['at the end', base, `${base}\nmine\n`, `${base}\ntheirs\n`, `${base}\nmine\n\ntheirs\n`],
  ['on one side only', base, base, 'one\n\nthree\n\nfour\n', 'one\n\nthree\n\nfour\n'],
  [
    'between paragraphs that were rewritten',
    base,
    'one\n\ntwo\n\nmine\n\nthree\n\nfour\n',
    'theirs\n\nfour\n',
    'theirs\n\nmine\n\nfour\n',
  ],
  [
    'in one list',
    list,
    '# Fees\n\n- harbour, mine\n- fuel\n- crew\n',
    '# Fees\n\n* harbour\n* fuel, theirs\n* crew\n* water\n',
    '# Fees\n\n- harbour, mine\n* fuel, theirs\n- crew\n* water\n',
  ],
  [
    'in one table',
    table,
    table.replace('40', '45'),
    table.replace('55', '60'),
    table.replace('40', '45').replace('55', '60'),
  ],
  [
    'beside code',
    code,
    code.replace('Done.', 'Ready.'),
    code.replace('make\n\n', 'make all\n\n'),
    code.replace('make\n\n', 'make all\n\n').replace('Done.', 'Ready.'),
  ],
  [
    'in suggested code and behind it',
    '{++```\nmake\n```++}\n\nDone.\n',
    '{++```\nmake all\n```++}\n\nDone.\n',
    '{++```\nmake\n```++}\n\nReady.\n',
    '{++```\nmake all\n```++}\n\nReady.\n',
  ],
])('joins what two people wrote %s', (_, begun, mine, theirs, markdown) => {
  expect(joinTexts([begun], mine, theirs)).toEqual({ markdown, lost: '' })
})

test('says what the person writes over, and joins the rest', () => {
  expect(joinTexts([base], 'one\n\nmine\n\nthree\n\nfour\n', 'one\n\ntheirs\n\nthree\n\nfour, theirs\n')).toEqual({
    markdown: 'one\n\nmine\n\nthree\n\nfour, theirs\n',
    lost: 'theirs',
  })
  const theirs = code.replace('make\n\n', 'make all\n\n')
  expect(joinTexts([code], code.replace('install', 'check'), theirs).lost).toBe(theirs.split('\n\nDone')[0])
})

test.each([
  ['the draft', 'one\n\ntwo, dr\n\nthree\n\nfour\n'],
  ['what was published', base],
])('keeps what the person wrote before, when the others began with %s', (_, begun) => {
  const mine = 'one\n\ntwo, drafted\n\nthree\n\nfour\n'
  const draft = 'one\n\ntwo, dr\n\nthree\n\nfour\n'
  expect(joinTexts([draft, base], mine, `${begun}\ntheirs\n`)).toEqual({ markdown: `${mine}\ntheirs\n`, lost: '' })
})
