import { describe, expect, test } from 'vitest'
import { changedCopy } from './changed-copy.ts'
import { formFieldErrors, normalizeFormAnswer } from './form-answer.ts'
import { type FormField, isFormValue } from './form-field.ts'
import { type FormSpec, validateFormSpec } from './form-spec.ts'

const source = { tool: 'Tracker', url: 'https://tools.example/item', read_at: '2026-03-01T09:30:00Z' }
const options = [
  { value: 'a', label: 'A', description: 'First', consequence: 'None', recommended: true },
  { value: 'b', label: 'B', disabled_reason: 'Gone' },
]
const submit = { id: 'send', label: 'Send {n} {noun}', kind: 'write', tool: 'Mail', as: 'Ada', done: 'Sent {n}' }

const form = {
  kind: 'form',
  source,
  heading: 'New issue',
  subheading: 'In Tracker',
  inference: [{ text: 'Urgent', evidence: 'Said so' }],
  footnote: 'Footnote',
  mode: 'write',
  noun: { one: 'issue', many: 'issues' },
  fields: [
    { key: 'constructor', label: 'Title', type: 'text', value: 'Fix', required: true, help: 'Short', max_length: 500 },
    { key: 'body', label: 'Body', type: 'markdown', max_length: 4000 },
    { key: 'kind', label: 'Kind', type: 'choice', options, value: 'other', allow_other: true },
    { key: 'areas', label: 'Areas', type: 'multichoice', options, value: ['b', 'a'] },
    { key: 'points', label: 'Points', type: 'number', unit: 'points', min: 1, max: 10, value: 10 },
    { key: 'due', label: 'Due', type: 'datetime', value: '2024-02-29T10:00' },
    { key: 'who', label: 'Who', type: 'person', options: [], options_source: { tool: 'Tracker', total: 4 } },
    { key: 'tags', label: 'Tags', type: 'labels', value: ['bug'] },
    { key: 'ping', label: 'Ping', type: 'boolean', value: false },
  ],
  submit,
  secondary: [{ id: 'later', label: 'Later', kind: 'dismiss' }],
}

const drafts = {
  kind: 'form',
  source,
  heading: 'Replies',
  mode: 'write',
  noun: { one: 'reply', many: 'replies' },
  fields: [
    { key: 'to', label: 'To', type: 'text', required: true },
    { key: 'text', label: 'Text', type: 'longtext' },
  ],
  submit,
  items: [
    { id: 'one', values: { to: 'Ada', text: 'Hi' }, inference: [] },
    { id: 'two', values: { to: 'Bob' }, excluded: true },
  ],
}

type Change = [path: string, value?: unknown]

function formOf(answerBytes: number) {
  const spec = {
    ...drafts,
    fields: [...drafts.fields, { key: 'note', label: 'Note', type: 'longtext' }],
    items: [{ id: 'one', values: { to: '', text: '😀'.repeat(800), note: '' } }],
  }
  const { id, values } = spec.items[0]!
  const answer = { confirmed: true, action: 'send', choices: [id], items: [{ id, values }] }
  values.note = 'a'.repeat(answerBytes - new TextEncoder().encode(JSON.stringify(answer)).length)
  return spec
}

test('accepts full forms and gives them back themselves', () => {
  for (const spec of [form, drafts, formOf(5120)]) expect(validateFormSpec(spec)).toBe(spec)
  expect(validateFormSpec(formOf(5121))).toBeNull()
})

const refusedForms: Change[] = [
  ['status', 'ok'],
  ['unknown', 1],
  ['mode', 'read'],
  ['fields', []],
  ['fields.1.key', 'constructor'],
  ['fields.0.options', options],
  ['fields.0.max_length', 501],
  ['fields.0.value', '😀'.repeat(501)],
  ['fields.2.options'],
  ['fields.2.options', []],
  ['fields.2.allow_other', false],
  ['fields.2.options.1.recommended', true],
  ['fields.2.options.1.value', 'a'],
  ['fields.4.value', 11],
  ['fields.4.min', 11],
  ['fields.5.value', '2023-02-29T10:00'],
  ['fields.5.min', 1],
  ['submit.label', 'Send {count}'],
  ['submit.label', 'Send {}'],
  ['submit.label', 'Send {{n}noun} {n}'],
  ['submit.label', 'Send {noun}'],
  ['noun'],
  ['secondary.0.id', 'send'],
  ['secondary.0.kind', 'write'],
]
const refusedDrafts: Change[] = [
  ['noun'],
  ['fields.0.type', 'longtext'],
  ['fields.1.value', 'Hi'],
  ['items', []],
  ['items.1.id', 'one'],
  ['items.0.values.toString', 'x'],
  ['items.0.values.to', 5],
]
describe.each([
  ['form', form, refusedForms],
  ['form with items', drafts, refusedDrafts],
] as const)('refuses a %s with one change', (_, spec, changes) => {
  test.each(changes)('%s: %j', (path, value) => {
    expect(validateFormSpec(changedCopy<unknown>(spec, path, value))).toBeNull()
  })
})

test.each([
  ['choice', {}, 'a', true],
  ['choice', {}, 'other', false],
  ['choice', { allow_other: true }, ' ', false],
  ['multichoice', {}, ['a', 'a'], false],
  ['text', {}, '😀'.repeat(500), true],
  ['date', {}, '2023-02-30', false],
  ['datetime', {}, '2024-02-29T10:00:59', true],
  ['datetime', {}, '2024-02-29T24:00', false],
  ['datetime', {}, '2024-02-29T10:00:00+01:00', true],
  ['person', {}, { person: 'Ada', id: '' }, true],
  ['person', {}, { person: 'Ada', email: 'a' }, false],
  ['boolean', {}, null, true],
])('a %s field with %j holding %j: %s', (type, more, value, isValid) => {
  const field = { key: 'k', label: 'K', type, options, ...more } as FormField
  expect(isFormValue(value, field)).toBe(isValid)
})

describe('answers', () => {
  const values = Object.fromEntries(form.fields.map((field) => [field.key, field.value ?? null]))
  const sent = { confirmed: true, action: 'send', choices: [], values }
  const items = [
    { id: 'one', values: { to: 'Ada', text: null } },
    { id: 'two', values: { to: 'Bob', text: '' } },
  ]
  const sentItems = { confirmed: true, action: 'send', choices: ['one', 'two'], items }
  const declined = { confirmed: false, choices: [] }

  test.each([
    [form, sent],
    [form, declined],
    [drafts, sentItems],
    [drafts, { ...sentItems, choices: ['two'], items: [items[1]] }],
  ])('keeps a fitting answer', (spec, answer) => {
    expect(normalizeFormAnswer(answer, spec as FormSpec)).toEqual(answer)
  })

  test.each([
    [form, changedCopy(sent, 'values.ping')],
    [form, changedCopy(sent, 'values.more', 1)],
    [form, changedCopy(sent, 'values.constructor', '')],
    [form, changedCopy(sent, 'values.constructor')],
    [form, changedCopy(sent, 'action', 'later')],
    [form, { ...declined, values }],
    [form, sentItems],
    [drafts, sent],
    [drafts, { ...sentItems, choices: ['two', 'one'], items: items.toReversed() }],
    [drafts, { ...sentItems, choices: ['one'] }],
    [drafts, { ...sentItems, choices: [], items: [] }],
    [drafts, changedCopy(sentItems, 'items.0.more', 1)],
  ])('refuses another answer (%#)', (spec, answer) => {
    expect(normalizeFormAnswer(answer, spec as FormSpec)).toBeNull()
  })
})

test('reads the field errors of a refused answer', () => {
  const field_errors = { 'values.to': ['is missing'] }
  expect(formFieldErrors({ field_errors })).toBe(field_errors)
  for (const messages of [[], ['a', 'b', 'c', 'd'], [''], 'a']) {
    expect(formFieldErrors({ field_errors: { ...field_errors, text: messages } })).toBeNull()
  }
  expect(formFieldErrors({ field_errors: {} })).toBeNull()
})
