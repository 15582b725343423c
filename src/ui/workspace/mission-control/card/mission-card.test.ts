import { expect, test } from 'vitest'
import { readMissionCard } from './mission-card.ts'

const card = (fields: object) => readMissionCard({ status: 'ready', card: { type: 'text', text: 'x', ...fields } })
const link = (url: string) => card({ link: { url, label: 'See' } })?.link?.url

test('only pull requests and commits are linked', () => {
  const good = ['https://github.com/tern/booking/pull/412', 'https://github.com/t-x/b.y_z/commit/0a1b']
  expect(good.map(link)).toEqual(good)
  const bad = [
    'https://github.com/tern/booking/pull/412/files',
    'https://github.com/tern/booking/pull/412?x=1',
    'https://github.com.evil.example/tern/booking/pull/412',
    'http://github.com/tern/booking/pull/412',
    'javascript:alert(1)',
  ]
  expect(bad.map(link)).toEqual(bad.map(() => undefined))
})

test('what is still being written, or cannot be read, is no card', () => {
  for (const answer of [null, 'x', { status: 'pending', card: { type: 'text' } }, { card: {} }, { status: 'ready' }])
    expect(readMissionCard(answer)).toBeNull()
  expect(card({ type: 'checklist', actions: ['Call', 3, ' '], checks: [{ label: 'x' }] })).toMatchObject({
    actions: ['Call'],
    checks: [],
  })
  expect(card({ type: 'image', image: { url: '/files/a b', label: 'x' } })?.image).toBeNull()
  expect(card({ type: 'image', image: { url: '/files/a', label: 'a](b)\n' } })?.image).toBe('![a(b)](</files/a>)')
})
