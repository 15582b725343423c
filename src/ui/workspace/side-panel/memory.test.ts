import { expect, test } from 'vitest'
import { parseInspectorView } from '#ui/agent/panel/views.ts'
import { createSidePanelStore, parseSidePanelEntries } from './memory.ts'

const closed = { open: false, tab: 'threads' } as const

function createStorage(initial: string | null = null) {
  const storage = {
    text: initial,
    writes: 0,
    isFull: false,
    getItem: () => storage.text,
    setItem(_key: string, text: string) {
      if (storage.isFull) throw new DOMException('Full', 'QuotaExceededError')
      storage.text = text
      storage.writes++
    },
  }
  const open = (limit?: number) =>
    createSidePanelStore({ storage, storageKey: 'panel', parseTab: parseInspectorView, ...(limit && { limit }) })
  return { storage, open }
}

test('what cannot be used of the stored text is left out', () => {
  const good = ['a', { open: true, tab: 'usage' }]
  const text = JSON.stringify([
    ['x', { open: true, tab: 'unknown' }],
    ['x', { open: 1, tab: 'usage' }],
    ['', { open: true, tab: 'usage' }],
    ['x', { open: true, tab: 'usage' }, 3],
    null,
    good,
  ])
  expect(parseSidePanelEntries(text, parseInspectorView)).toEqual([good])
  for (const broken of ['', '{', '{}', '7']) expect(parseSidePanelEntries(broken, parseInspectorView)).toEqual([])
})

test('the agent that was left alone the longest is forgotten first', () => {
  const { storage, open } = createStorage('broken')
  const store = open(2)
  let changes = 0
  store.subscribe(() => changes++)
  store.remember('a', { open: true }, closed)
  store.remember('b', { tab: 'usage' }, closed)
  store.visit('a')
  store.visit('a')
  store.remember('a', { open: true }, closed)
  store.visit('unknown')
  expect([storage.writes, changes]).toEqual([3, 3])
  store.remember('c', { open: true }, closed)
  expect(JSON.parse(storage.text!)).toEqual([
    ['a', { open: true, tab: 'threads' }],
    ['c', { open: true, tab: 'threads' }],
  ])
  expect(open().get('a')).toEqual({ open: true, tab: 'threads' })
})

test('two windows add to the same memory', () => {
  const { open } = createStorage()
  const [one, other] = [open(), open()]
  one.remember('a', { open: true }, closed)
  other.remember('b', { open: true }, closed)
  one.remember('a', { tab: 'usage' }, closed)
  expect(one.get('b')).toEqual({ open: true, tab: 'threads' })
})

test('without a place to write, the panels are remembered until the page ends', () => {
  const { storage, open } = createStorage()
  storage.isFull = true
  const store = open()
  store.remember('a', { open: true }, closed)
  store.remember('b', { open: true }, closed)
  expect([store.get('a')?.open, store.get('b')?.open]).toEqual([true, true])
})
