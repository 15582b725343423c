import { expect, test } from 'vitest'
import type { ComputeChoices } from '#ui/state/api/compute-records.ts'
import { harnessesOf, type NewThreadPlace, newThreadRequest, placeLabel, shownPlace } from './choose-place.ts'
import { joinPath, lastSegment, matchesTyped, splitTypedPath, typedFolder } from './paths.ts'

test.each([
  ['~', { folder: '~', prefix: '' }],
  ['~/pro', { folder: '~', prefix: 'pro' }],
  ['/', { folder: '/', prefix: '' }],
  ['/us', { folder: '/', prefix: 'us' }],
  ['C:', null],
  ['C:\\Us', { folder: 'C:\\', prefix: 'Us' }],
  ['C:\\Users\\a', { folder: 'C:\\Users', prefix: 'a' }],
  ['work/a', null],
])('the folder of "%s"', (typed, expected) => {
  expect(splitTypedPath(typed)).toEqual(expected)
})

test('paths of any computer', () => {
  expect([joinPath('~', 'a'), joinPath('/', 'usr'), joinPath('C:\\', 'Users')]).toEqual([
    '~/a/',
    '/usr/',
    'C:\\Users\\',
  ])
  expect([' /a/b/ ', '/', 'C:\\', 'C:\\a\\'].map(typedFolder)).toEqual(['/a/b', '/', 'C:\\', 'C:\\a'])
  expect(['/a/b/', 'tern/booking', '/'].map(lastSegment)).toEqual(['b', 'booking', '/'])
  expect([matchesTyped('/home/a/Work', '~/wo'), matchesTyped('/home/a/Work', 'x')]).toEqual([true, false])
})

const choices: ComputeChoices = {
  can_create: true,
  requester_membership_id: 'member_1',
  sandbox_harnesses: ['claude'],
  sandbox_repositories: [{ id: 'r1', name: 'tern/booking', ready: true, harnesses: ['codex'] }],
  empty_folder_harnesses: ['claude', 'pi'],
  devices: [],
  next_cursor: null,
}
const gone: NewThreadPlace = { kind: 'sandbox', repository: { id: 'r9', name: 'tern/gone', ready: true } }
const origin = {
  conversationId: 'thread_1',
  execution: { kind: 'device_folder', device_id: 'd1', device_name: 'studio.local', path: '/work/a/' },
}

test('a place that is gone gives way to the one that suits best', () => {
  const label = (given: Partial<ComputeChoices> | null, from: typeof origin | null = null) => {
    const place = shownPlace(gone, given && { ...choices, ...given }, from)
    return place && placeLabel(place, from)
  }
  expect(label({})).toBe('booking')
  expect(label({ sandbox_repositories: [] })).toBe('Empty folder')
  expect(label({ sandbox_harnesses: [] }, origin)).toBe('studio · a')
  expect(label({ sandbox_harnesses: [] })).toBe('Agent’s computer')
  expect(label(null)).toBeNull()
  expect(harnessesOf({ kind: 'sandbox', repository: null }, choices)).toEqual(['claude', 'pi'])
})

test('what runs on a person’s computer needs somebody who answers for it', () => {
  const thread = { message: ' Go ', place: { kind: 'same' } as const, harness: undefined, origin }
  expect(newThreadRequest({ ...thread, choices })).toEqual({
    message: 'Go',
    parent_conversation_id: 'thread_1',
    inherit_context: false,
    requester_membership_id: 'member_1',
    execution: { kind: 'device_folder', device_id: 'd1', path: '/work/a/' },
  })
  expect(newThreadRequest({ ...thread, choices: { ...choices, requester_membership_id: null } })).toBeNull()
})
