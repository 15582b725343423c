import { expect, test } from 'vitest'
import { pinnedExtensions, prunePins, togglePin } from './extension-pins.ts'

const installed = ['a', 'b', 'c', 'd'].map((id) => ({ id, name: id, version: '1', enabled: true }))

test.for([
  ['another one', ['a'], 'b', ['a', 'b']],
  ['one that is pinned', ['a', 'b'], 'a', ['b']],
  ['a fourth one', ['a', 'b', 'c'], 'd', ['a', 'b', 'c']],
  ['one in the place of an extension that is gone', ['a', 'gone', 'c'], 'd', ['a', 'c', 'd']],
] as const)('pinning %s', ([, pins, id, expected]) => {
  expect(togglePin(pins, installed, id)).toEqual(expected)
})

test('only extensions that are there have a button', () => {
  expect(pinnedExtensions(['gone', 'c', 'a'], installed).map(({ id }) => id)).toEqual(['c', 'a'])
  expect(prunePins(['gone', 'c'], installed)).toEqual(['c'])
})
