import { expect, test } from 'vitest'
import { commandParts } from './command-parts.ts'

const shown = (command: string) => commandParts(command).map(({ text, kind }) => [kind, text])

test.each([
  // No-break spaces that push the rest out of sight, an override that turns it around, and a blank that counts as a symbol.
  [
    '{"a": "hi\u00a0\u202e;\u2800rm"}',
    [
      ['frame', '{"a": '],
      ['said', '"hi'],
      ['hidden', '\\u00a0\\u202e'],
      ['said', ';'],
      ['hidden', '\\u2800'],
      ['said', 'rm"'],
      ['frame', '}'],
    ],
  ],
  // A backslash that the agent wrote itself begins nothing, and a quote within a text does not end it.
  [
    '["\\\\u00a0 \\"b\\": 1", 2]',
    [
      ['frame', '['],
      ['said', '"\\\\u00a0 \\"b\\": 1"'],
      ['frame', ', '],
      ['said', '2'],
      ['frame', ']'],
    ],
  ],
  // Whatever it is, all of it is shown.
  ['echo "open', [['frame', 'echo "open']]],
])('%j', (command, parts) => {
  expect(shown(command)).toEqual(parts)
})
