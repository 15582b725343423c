import { expect, test } from 'vitest'
import type { ComposerSuggestion } from '#ui/state/api/clients/inputs.ts'
import { commandSuggestions, mentionSuggestions, parseTrigger } from './trigger.ts'

const plain = { allowSlashNamespaces: false, codex: false }
const namespaces = { allowSlashNamespaces: true, codex: false }
const codex = { allowSlashNamespaces: false, codex: true }

/** The caret stands at the bar. */
test.each([
  ['hello @Led|ger now', plain, { prefix: '@', query: 'led', start: 6, end: 13 }],
  ['@|', plain, { prefix: '@', query: '', start: 0, end: 1 }],
  ['a\n@Jörg|', plain, { prefix: '@', query: 'jörg', start: 2, end: 7 }],
  ['me@led|', plain, null],
  ['请@led|检查', plain, { prefix: '@', query: 'led', start: 1, end: 5 }],
  ['こんにちは、@|', plain, { prefix: '@', query: '', start: 6, end: 7 }],
  ['𠮷野家@小|', plain, { prefix: '@', query: '小', start: 4, end: 6 }],
  ['邮箱me@led|', plain, null],
  ['@led |', plain, null],
  ['@led.x|', plain, null],
  [' \n/us|age', plain, { prefix: '/', query: 'us', start: 2, end: 8 }],
  ['hello /x|', plain, null],
  ['/review:all|', plain, null],
  ['/team/review:all.v2|', namespaces, { prefix: '/', query: 'team/review:all.v2', start: 0, end: 19 }],
  ['/a @b:c|', namespaces, null],
  ['use $refund|', plain, { prefix: '$', query: 'refund', start: 4, end: 11 }],
  ['use $pdf:re|ad', codex, { prefix: '$', query: 'pdf:re', start: 4, end: 13 }],
  ['use $pdf:re|ad', plain, null],
  ['|', plain, null],
] as const)('%j begins %o', (marked, rules, trigger) => {
  expect(parseTrigger(marked.replace('|', ''), marked.indexOf('|'), rules)).toEqual(trigger)
})

const suggestion = (source: string, name: string, display_name = name, skill_model_visible = false) =>
  ({ source, name, display_name, description: '', skill_model_visible }) satisfies ComposerSuggestion

const names = (suggestions: ComposerSuggestion[]) => suggestions.map(({ name }) => name)

test('commands are searched and ordered, skills are those that the model sees', () => {
  const loaded = [
    suggestion('skill', 'undo-refund', 'Undo', true),
    suggestion('skill', 'refund-check', 'Refund check', true),
    suggestion('native', 'refund'),
    suggestion('native', 'stop'),
    suggestion('agent', 'refund-desk'),
  ]
  const own = [suggestion('native', 'stop', 'Own stop')]
  expect(names(commandSuggestions(loaded, { prefix: '/', query: 'refund' }))).toEqual([
    'refund',
    'refund-check',
    'undo-refund',
  ])
  expect(names(commandSuggestions(loaded, { prefix: '$', query: '' }))).toEqual(['refund-check', 'undo-refund'])
  expect(commandSuggestions(loaded, { prefix: '/', query: 'st' }, own)).toEqual(own)
})

test('local agents come first, and with them only what is complete here is searched', () => {
  const loaded = [
    suggestion('mcp', 'browser'),
    suggestion('skill', 'bench'),
    suggestion('agent', 'ledger'),
    suggestion('agent', 'local-id-1', 'Workbench'),
  ]
  const localAgents = [{ id: 'id-1', name: 'Workbench', folder: '~/code' }]
  expect(names(mentionSuggestions(loaded, 'x', { codex: false }))).toEqual(['browser', 'ledger', 'local-id-1'])
  expect(names(mentionSuggestions(loaded, 'b', { codex: true, localAgents }))).toEqual(['local-id-1', 'browser'])
  expect(names(mentionSuggestions(loaded, 'b', { codex: false, localAgents }))).toEqual(['local-id-1'])
})
