import { afterEach, expect, test, vi } from 'vitest'
import type { DocumentSource } from './document-source.ts'
import { createOpenDocuments } from './open-documents.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('what was written while a save had no answer goes over that save after a restart', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('addEventListener', vi.fn())
  vi.stubGlobal('removeEventListener', vi.fn())
  const kept = new Map<string, unknown>()
  const open = (markdown: string, revision: number, saveDraft: DocumentSource['saveDraft']) => {
    const documents = createOpenDocuments()
    const start = { version: 1, revision, markdown, published: 'a' }
    documents.open('place', { id: 'a', start, canEdit: true, kept, saveDraft } as unknown as DocumentSource)
    return documents.getSnapshot().get('place')!.saver
  }
  const before = open('a', 0, () => new Promise(() => {}))
  for (const text of ['ab', 'abc']) {
    before.follow(() => text)
    before.changed()
    await vi.advanceTimersByTimeAsync(2000)
  }

  const save = vi.fn(async () => ({ version: 1, revision: 2 }))
  open('ab', 1, save)
  await vi.advanceTimersByTimeAsync(2000)
  expect(save.mock.calls).toEqual([['abc', 1]])
  expect(kept.size).toBe(0)
})
