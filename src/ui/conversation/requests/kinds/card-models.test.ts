import { expect, test } from 'vitest'
import type { ChangesItem } from '#shared/records/changes.ts'
import type { FormField } from '#shared/records/form-field.ts'
import type { FormSpec } from '#shared/records/form-spec.ts'
import { foldChangeItems, formatExactNumber, sharedChangeField } from './changes/changes-model.ts'
import { choicePresentation } from './choice/choice-model.ts'
import { fromWallTime, toWallTime } from './form/form-dates.ts'
import { formFieldPresentation, startField } from './form/form-model.ts'
import { carryOver, collectValues, createFormState } from './form/form-state.ts'
import { describeRequest } from './general/wording.ts'
import { standingOf } from '../standing.ts'
import type { InteractionEntry } from '../store/types.ts'

const options = (count: number, more: object = {}) =>
  Array.from({ length: count }, (_, index) => ({ value: `${index}`, label: `Option ${index}`, ...(!index && more) }))

test.each([
  ['segmented', 4, {}, false],
  ['menu', 4, { recommended: true }, false],
  ['menu', 4, { label: 'A label of fifteen' }, false],
  ['rows', 5, { description: 'x'.repeat(41) }, false],
  ['menu', 6, { description: 'x'.repeat(41) }, false],
  ['rows', 2, {}, true],
])('shows a choice as %s', (look, count, more, multiple) => {
  expect(choicePresentation({ multiple, submit_label: 'Go', options: options(count, more) })).toBe(look)
})

const change = { field: 'Price', before: 1, after: 2 }
const items = (count: number, changes: number): ChangesItem[] =>
  Array.from({ length: count }, (_, index) => ({ id: `${index}`, title: '', changes: Array(changes).fill(change) }))

test('folds what is many or heavy, but nothing that is notable', () => {
  const folded = (list: ChangesItem[]) => foldChangeItems(list).folded.length
  expect([items(5, 1), items(3, 3), items(3, 2), items(1, 9)].map(folded)).toEqual([5, 3, 0, 0])
  const lost = { ...items(1, 1)[0]!, id: 'lost', irreversible: { what_is_lost: 'all' } }
  expect(foldChangeItems([...items(5, 1), lost]).shown).toEqual([lost])
  expect([sharedChangeField(items(2, 1)), sharedChangeField(items(2, 2))]).toEqual(['Price', null])
})

test.each([
  [-1234.5, { kind: 'currency', code: 'EUR' }, '−€1,234.5'],
  [0.123456789, { kind: 'percent' }, '0.123456789%'],
  [1, { kind: 'bytes' }, '1 byte'],
  [1500, { kind: 'duration', base: 'ms' }, '1,500 ms'],
] as const)('writes %d with all its digits', (value, unit, text) => {
  expect(formatExactNumber(value, unit)).toBe(text)
})

test.each<[string, Partial<FormField>]>([
  ['segmented', { type: 'choice', options: options(4, { recommended: true }) }],
  ['cards', { type: 'choice', options: options(5, { consequence: 'Sends a mail' }) }],
  ['menu', { type: 'choice', options: options(12) }],
  ['search', { type: 'choice', options: options(13) }],
  ['checklist', { type: 'multichoice', options: options(12) }],
  ['text', { type: 'person' }],
  ['search', { type: 'person', options_source: { tool: 'people', total: 9 } }],
])('fills a field in by %s', (editor, field) => {
  expect(formFieldPresentation({ key: 'a', label: 'A', type: 'text', ...field })).toBe(editor)
})

const form = (fields: Partial<FormField>[]) =>
  ({ fields: fields.map((field) => ({ label: field.key, ...field })) }) as unknown as FormSpec

test('sends what the form shows, and goes on with typed text when the agent changes it', () => {
  const moment = '2026-06-20T09:00:00.5+02:00'
  const before = form([
    { key: 'text', type: 'text' },
    { key: 'choice', type: 'choice', options: options(2), allow_other: true, value: 'my own' },
    { key: 'list', type: 'multichoice', options: options(2), value: ['1'] },
    { key: 'at', type: 'datetime', value: moment },
    { key: 'n', type: 'number' },
  ])
  const state = createFormState(before, null)
  const type = (key: string, members: object) => {
    const store = state.get(key)!
    store.set({ ...store.getSnapshot(), isEdited: true, ...members })
  }
  type('list', { other: ' more ' })
  const shown = { text: '', choice: 'my own', list: ['1', 'more'], at: moment, n: null }
  expect(collectValues(before, state, null)).toEqual(shown)

  type('text', { value: 'Half a sen' })
  type('choice', { value: '1', other: '' })
  const after = form([
    { key: 'text', type: 'text', value: 'New' },
    { key: 'choice', type: 'choice', options: options(2, { label: 'Never' }), value: null },
  ])
  expect(collectValues(after, carryOver(state, before, after), null)).toEqual({ text: 'Half a sen', choice: null })
})

test('a time with a zone stays the same moment', () => {
  const field: FormField = { key: 'at', label: 'At', type: 'datetime' }
  const change = (value: string) => fromWallTime(toWallTime(value), startField(field, value).isMoment)
  expect(change('2026-06-20T09:00:00Z')).toBe('2026-06-20T09:00:00.000Z')
  expect(change('2026-06-20T09:00')).toBe('2026-06-20T09:00')
})

test.each([
  [{ confirmed: true }, 'Archive agent'],
  [{ confirmed: false }, 'Decline'],
  [null, 'Cancel request'],
])('names the decision that would be sent again: %j', (answer, button) => {
  const interaction = { kind: 'agent_archive', status: 'awaiting_input', response: null, capabilities: {} }
  const entry = { interaction, uncertain: true, answer } as unknown as InteractionEntry
  expect(describeRequest(entry, standingOf(entry)).status).toContain(`You chose “${button}”.`)
})
