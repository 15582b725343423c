import { expect, test } from 'vitest'
import {
  attachmentByteSize,
  attachmentSendBlocker,
  checkNewAttachments,
  contentDispositionFilename,
  createAttachmentDrafts,
  readInlineImageChunks,
  readyAttachments,
  sortNewFiles,
  stripAttachmentFiles,
  type Attachment,
  type AttachmentDraft,
} from './attachments.ts'

const inline = { fileName: 'old.txt', mimeType: 'text/plain', content: 'YWJj' }
const ready: AttachmentDraft = {
  id: 'a',
  fileName: 'a.txt',
  mimeType: 'text/plain',
  byteSize: 1,
  status: 'ready',
  attachmentId: 'att_1',
}
const uploading: AttachmentDraft = { ...ready, status: 'uploading', attachmentId: undefined }
const failed: AttachmentDraft = { ...uploading, status: 'failed', error: 'Stopped' }
const withoutId: AttachmentDraft = { ...ready, attachmentId: undefined }

const fileOf = (size: number, name = 'new.txt') => Object.defineProperty(new File([], name), 'size', { value: size })
const limit = 2_147_483_648

test.each<[string | null, Attachment[], File[]]>([
  ['Send or remove the files already attached first.', [inline], [fileOf(0)]],
  ['Attach up to 20 files.', Array(19).fill(ready), [fileOf(1), fileOf(1)]],
  [null, Array(18).fill(ready), [fileOf(1), fileOf(1)]],
  ['Attachments must total 2 GB or less.', [ready], [fileOf(limit)]],
  [null, [ready], [fileOf(limit - 1)]],
])('new files: %s', (message, attached, files) => {
  const check = () => checkNewAttachments(attached, files)
  if (message === null) expect(check).not.toThrow()
  else expect(check).toThrow(message)
})

test('folders and empty files are refused by name, and the rest is taken', () => {
  const good = fileOf(3, 'good.txt')
  expect(sortNewFiles([fileOf(0, 'b.txt'), good], ['Photos'])).toEqual({
    taken: [good],
    refusal: 'Photos is a folder. b.txt is empty.',
  })
  expect(sortNewFiles([good]).refusal).toBe(null)
  expect(sortNewFiles([], ['A', 'B', 'C', 'D', 'E']).refusal).toMatch(
    /^A .* C is a folder\. 2 more can’t be attached\.$/,
  )
})

test.each<[string | null, Attachment[] | undefined]>([
  ['Wait for files to finish uploading.', [failed, uploading]],
  ['Retry or remove files that didn’t upload.', [ready, failed]],
  ['Retry or remove files that didn’t upload.', [withoutId]],
  ['Remove the older files, then attach them again.', [ready, inline]],
  [null, [ready]],
  [null, [inline]],
  [null, undefined],
])('sending: %s', (blocker, attachments) => {
  expect(attachmentSendBlocker(attachments)).toBe(blocker)
})

test('only what can be sent is stored', () => {
  const [fresh] = createAttachmentDrafts([new File(['abc'], 'c')])
  expect(fresh).toMatchObject({ fileName: 'c', mimeType: 'application/octet-stream', byteSize: 3, status: 'uploading' })
  const complete: AttachmentDraft = { ...fresh!, status: 'ready', attachmentId: 'att_2', error: 'Old' }
  const { file: _file, error: _error, ...stored } = complete
  expect(readyAttachments([inline, complete, failed, withoutId])).toStrictEqual([inline, stored])

  const plainDraft = { text: 'Hi', attachments: [inline, failed] }
  expect(stripAttachmentFiles(plainDraft)).toBe(plainDraft)
  expect(stripAttachmentFiles({ text: 'Hi', attachments: [complete] })).toStrictEqual({
    text: 'Hi',
    attachments: [stored],
  })
})

test('measures base64 by its padding', () => {
  const sizes = ['AAAAAAAA', 'AAAAAAA=', 'AAAAAA=='].map((content) => attachmentByteSize({ ...inline, content }))
  expect(sizes).toEqual([6, 5, 4])
})

test('reads an image up to the cap and cancels a larger one', async () => {
  let cancelled = false
  const streamOf = (...sizes: number[]) =>
    new ReadableStream<Uint8Array<ArrayBuffer>>({
      pull(controller) {
        const size = sizes.shift()
        if (size === undefined) controller.close()
        else controller.enqueue(new Uint8Array(size))
      },
      cancel() {
        cancelled = true
      },
    })
  const cap = 8_388_608
  expect((await readInlineImageChunks(streamOf(cap - 1, 1))).map((chunk) => chunk.length)).toEqual([cap - 1, 1])
  expect(cancelled).toBe(false)
  await expect(readInlineImageChunks(streamOf(cap, 1, 5))).rejects.toThrow(
    'This Library image is too large to show inline',
  )
  expect(cancelled).toBe(true)
})

test.each([
  [`attachment; filename="a.png"; FileName*=UTF-8''%C3%BC%20b.png `, 'ü b.png'],
  [`attachment; filename*=UTF-8''%C3; filename="a.png"`, 'a.png'],
  ['attachment; filename=""', null],
  ['inline', null],
  [null, null],
])('file name of %s', (header, name) => {
  expect(contentDispositionFilename(header)).toBe(name)
})
