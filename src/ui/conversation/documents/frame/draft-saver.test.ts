import { expect, test, vi } from 'vitest'
import { createDraftSaver } from './draft-saver.ts'
import { DocSaveConflict, type DocumentVersion } from './document-source.ts'
import { judgeVersion } from './judge-version.ts'

const moss = { name: 'Moss', kind: 'agent' } as const
const version = (number: number, revision: number, published: string, draft = published): DocumentVersion => ({
  version: number,
  revision,
  markdown: draft,
  published,
  threads: [],
  author: moss,
  publisher: moss,
})

function open(save: (content: string, revision: number) => Promise<{ version: number; revision: number }>) {
  const saver = createDraftSaver({ start: version(4, 0, 'old'), save })
  let text = 'old'
  saver.follow(() => text)
  const write = (next: string) => {
    text = next
    saver.changed()
  }
  const judge = (found: DocumentVersion) => {
    const verdict = judgeVersion(found, saver)
    if (verdict.action === 'offer') saver.offer(verdict.newer)
    return verdict
  }
  return { saver, write, judge }
}

test('one save at a time, and nothing that was written meanwhile is forgotten', async () => {
  const answers: (() => void)[] = []
  const send = vi.fn(
    (_: string, revision: number) =>
      new Promise<{ version: number; revision: number }>((resolve) =>
        answers.push(() => resolve({ version: 4, revision: revision + 1 })),
      ),
  )
  const { saver, write } = open(send)
  write('one')
  const saved = saver.save()
  write('two')
  void saver.save()
  answers[0]!()
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]!()
  await saved
  expect(send.mock.calls).toEqual([
    ['one', 0],
    ['two', 1],
  ])
  expect(saver.state.getSnapshot()).toMatchObject({ isPending: false, isSaving: false })
})

test('text that is refused stays, and goes out again when it is wanted', async () => {
  const send = vi.fn().mockRejectedValueOnce(new DocSaveConflict()).mockResolvedValue({ version: 4, revision: 1 })
  const { saver, write } = open(send)
  write('mine')
  await saver.save()
  expect(saver.state.getSnapshot()).toMatchObject({ isPending: true, error: { isStale: true } })
  await saver.save()
  expect(send).toHaveBeenCalledTimes(1)
  await saver.retry()
  expect(saver.state.getSnapshot()).toMatchObject({ isPending: false, error: null })
})

test('a save whose answer is lost is nobody else’s change, and what was written since goes over it', async () => {
  const send = vi.fn().mockRejectedValueOnce(new Error('The connection failed'))
  const { saver, write, judge } = open(send)
  write('one')
  await saver.save()
  send.mockRejectedValueOnce(new DocSaveConflict())
  write('one, two')
  await saver.save()
  const found = version(4, 1, 'old', 'one')
  expect(judge(found)).toEqual({ action: 'adopt' })
  send.mockResolvedValue({ version: 4, revision: 2 })
  saver.adopt(found)
  await saver.save()
  expect(send).toHaveBeenLastCalledWith('one, two', 1)
  expect(saver.state.getSnapshot()).toEqual({ isSaving: false, isPending: false, error: null, newer: null })
})

test('what is given up while it is being saved does not come back when that fails', async () => {
  const answer = Promise.withResolvers<never>()
  const { saver, write } = open(() => answer.promise)
  write('one')
  const saved = saver.save()
  saver.discard()
  answer.reject(new Error('The connection failed'))
  await saved
  expect(saver.state.getSnapshot()).toMatchObject({ isPending: false, error: null })
})

test('letters that were not saved and are taken back leave no failure behind', async () => {
  const { saver, write } = open(vi.fn().mockRejectedValueOnce(new Error('The connection failed')))
  write('one')
  await saver.save()
  write('old')
  await saver.save()
  expect(saver.state.getSnapshot()).toMatchObject({ isPending: false, error: null })
})

test.each(['before', 'after'])(
  'whoever keeps their text %s it was refused has it saved over the newer one',
  async (when) => {
    const refusal = Promise.withResolvers<void>()
    const send = vi.fn(async (_: string, revision: number) => {
      if (revision === 7) return { version: 5, revision: 8 }
      await refusal.promise
      throw new DocSaveConflict()
    })
    const { saver, write, judge } = open(send)
    write('mine')
    const saved = saver.save()
    judge(version(5, 7, 'theirs'))
    if (when === 'before') saver.keepMine()
    refusal.resolve()
    await saved
    if (when === 'after') {
      expect(saver.state.getSnapshot()).toMatchObject({ error: { isStale: true }, newer: { markdown: 'theirs' } })
      saver.keepMine()
    }
    await saver.save()
    expect(send).toHaveBeenLastCalledWith('mine', 7)
    expect(saver.state.getSnapshot()).toMatchObject({ isPending: false, error: null, newer: null })
    expect(judge(version(5, 8, 'theirs', 'mine'))).toEqual({ action: 'ignore' })
  },
)

test.each(['waits', 'has gone over theirs'])('joins both texts while the person’s last draft %s', async (fate) => {
  const send = vi.fn(async (_: string, revision: number) => ({ version: revision + 4, revision: revision + 1 }))
  const { saver, write, judge } = open(send)
  write('old\n\nmine')
  await saver.save()
  write('old\n\nmine too')
  if (fate !== 'waits') await saver.save()
  const published = 'old, theirs\n\nmine'
  judge(version(5, 2, published, fate === 'waits' ? published : 'old\n\nmine too'))
  const { newer } = saver.state.getSnapshot()
  expect(saver.joinedWith(newer!)).toEqual({ markdown: 'old, theirs\n\nmine too\n', lost: '' })
})

test('a draft that goes over a newer version leaves that version on offer', async () => {
  const send = vi.fn(async (_: string, revision: number) => ({ version: 5, revision: revision + 1 }))
  const { saver, write, judge } = open(send)
  write('mine')
  await saver.save()
  expect(judge(version(5, 1, 'theirs', 'mine'))).toMatchObject({ action: 'offer', newer: { markdown: 'theirs' } })
  write('mine too')
  await saver.save()
  const { newer } = saver.state.getSnapshot()
  expect(newer?.markdown).toBe('theirs')

  // Taken, it has to be saved over the draft.
  saver.discard()
  saver.follow(() => 'theirs')
  saver.adopt(newer!)
  await saver.save()
  expect(send).toHaveBeenLastCalledWith('theirs', 2)
  expect(judge(version(5, 3, 'theirs'))).toEqual({ action: 'ignore' })
})

test.each([
  ['the same', version(4, 0, 'old'), 'ignore'],
  ['an older one', version(3, 9, 'older'), 'ignore'],
  ['the same text as a new version', version(5, 0, 'old'), 'adopt'],
  ['a new version', version(5, 0, 'new'), 'replay'],
  ['a draft of somebody else', version(4, 1, 'old', 'new'), 'replay'],
])('knows what to do with %s', (_, found, action) => {
  expect(open(vi.fn()).judge(found).action).toBe(action)
})
