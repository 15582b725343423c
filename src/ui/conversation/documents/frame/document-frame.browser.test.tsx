import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { TavApiError } from '#shared/api-error.ts'
import { render } from '#ui/base/kit/testing/render.tsx'
import { DocumentFrame } from './document-frame.tsx'
import { DocSaveConflict, type DocumentSource, type SavedVersion } from './document-source.ts'
import { createDraftSaver } from './draft-saver.ts'
import type { LeaveDocument } from './use-close-guard.ts'

async function open(saveDraft: () => Promise<SavedVersion>, readLatest?: () => Promise<object>) {
  const moss = { name: 'Moss', kind: 'agent' } as const
  const start = { version: 1, revision: 0, markdown: 'Fares', published: 'Fares', threads: [], author: moss }
  const source = {
    id: 'fares',
    title: 'Fares',
    viewerName: 'Ada',
    canEdit: true,
    start: { ...start, publisher: moss },
    saveDraft,
    latest: readLatest && (async () => ({ ...start, publisher: moss, ...(await readLatest()) })),
  } as unknown as DocumentSource
  const saver = createDraftSaver({ start: source.start, save: saveDraft })
  const onReload = vi.fn()
  const onGuard = vi.fn<(leave: LeaveDocument | null) => void>()
  render(
    <DocumentFrame
      document={{ key: 'fares', source, saver }}
      reloadError={null}
      isReloading={false}
      onReload={onReload}
      onClose={() => {}}
      onGuard={onGuard}
      onOpenLink={() => {}}
    />,
  )
  return { onReload, onGuard }
}

/** Opens a document and writes in it. */
async function write(saveDraft: () => Promise<SavedVersion>) {
  const { onReload, onGuard } = await open(saveDraft)
  await userEvent.click(page.getByRole('paragraph').getByText('Fares'))
  await userEvent.keyboard(' and fees')
  return { onReload, leave: onGuard.mock.lastCall![0]! }
}

test('whoever loses a document while reading it is told, for as long as it holds', async () => {
  const gone = new TavApiError('The document does not exist.', { status: 404 })
  await open(vi.fn(), vi.fn().mockRejectedValueOnce(gone).mockResolvedValue({}))
  const notice = page.getByRole('alert').getByText('The document does not exist.')
  await expect.element(notice).toBeVisible()
  await expect.element(notice, { timeout: 15_000 }).not.toBeInTheDocument()
})

test('a double click on Reload gives up no text unasked', async () => {
  const { onReload } = await write(() => Promise.reject(new DocSaveConflict()))
  await userEvent.dblClick(page.getByRole('button', { name: 'Reload' }))
  await expect.element(page.getByText('Reload without saving?')).toBeVisible()
  expect(onReload).not.toHaveBeenCalled()
  await userEvent.click(page.getByRole('button', { name: 'Discard' }))
  expect(onReload).toHaveBeenCalledOnce()
})

test('nobody is asked about text that could be saved after all', async () => {
  const save = vi.fn().mockRejectedValueOnce(new Error('Out of order')).mockResolvedValue({ version: 1, revision: 1 })
  await write(save)
  await expect.element(page.getByText('Out of order')).toBeVisible()
  await userEvent.click(page.getByRole('button', { name: 'Close document' }))
  const question = page.getByText('Close without saving?')
  await expect.element(question).toBeVisible()
  // On a Dvorak keyboard.
  const press = { key: 's', code: 'Semicolon', keyCode: 83, ctrlKey: true, bubbles: true }
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', press))
  await expect.element(question).not.toBeInTheDocument()
})

test('of what waits for a document that is being saved, the latest comes, with what it joins', async () => {
  const saved = Promise.withResolvers<SavedVersion>()
  const { leave } = await write(() => saved.promise)
  const came: string[] = []
  for (const name of ['a document', 'a page', 'another page']) leave(() => came.push(name), name === 'another page')
  saved.resolve({ version: 1, revision: 1 } as SavedVersion)
  await expect.poll(() => came).toEqual(['a page', 'another page'])
})
