import { expect, test, vi } from 'vitest'
import {
  applyControlReceipt,
  beginControlIntent,
  createLocalThreadDraftStore,
  hasOpenControlIntent,
} from './local-thread-draft.ts'
import type { LocalThreadDraft } from './rows.ts'

test('a local thread draft is saved in order, and never again after a save that failed', async () => {
  const saved: string[] = []
  const store = createLocalThreadDraftStore(null, async ({ text, busy }) => {
    await Promise.resolve()
    if (text === 'abc') throw new Error('disk full')
    saved.push(`${text}${busy}`)
  })
  for (const letter of 'ab') store.update((draft) => ({ ...draft, text: draft.text + letter, busy: true }))
  expect(store.getSnapshot().draft).toMatchObject({ text: 'ab', busy: true })
  await store.flush()
  expect(saved).toEqual(['afalse', 'abfalse'])
  for (const letter of 'cd') store.update((draft) => ({ ...draft, text: draft.text + letter }))
  await expect(store.flush()).rejects.toThrow('disk full')
  await vi.waitFor(() =>
    expect(store.getSnapshot().error).toBe('The request could not be saved. Reopen Quillmar before sending more work.'),
  )
  await store.close()
  expect(saved).toHaveLength(2)
  await expect(store.flush()).rejects.toThrow('This signed-in cache is closed.')
})

test('a command stays open until its outcome is known, and takes only its own text away', () => {
  const empty: LocalThreadDraft = { text: 'Go on', intent: null, receipt: null, error: null, busy: false }
  const intent = { key: 'k1', action: 'turns.start', arguments: { text: 'Go on' } }
  const begun = beginControlIntent(empty, intent)
  expect([hasOpenControlIntent(empty), hasOpenControlIntent(begun), begun.busy]).toEqual([false, true, true])
  expect(applyControlReceipt(begun, 'other', { id: 'op', state: 'completed' })).toBe(begun)
  const done = applyControlReceipt(begun, 'k1', { id: 'op', state: 'completed' })
  expect([done.text, done.busy, hasOpenControlIntent(done)]).toEqual(['', false, false])
  const edited = applyControlReceipt({ ...begun, text: 'Go on, please' }, 'k1', { id: 'op', state: 'completed' })
  expect(edited.text).toBe('Go on, please')
  expect(hasOpenControlIntent(applyControlReceipt(begun, 'k1', { id: 'op', state: 'uncertain' }))).toBe(true)
})
