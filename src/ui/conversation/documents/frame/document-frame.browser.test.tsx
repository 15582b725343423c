import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from '#ui/base/kit/testing/render.tsx'
import { DocumentFrame } from './document-frame.tsx'
import { DocSaveConflict, type DocumentSource } from './document-source.ts'
import { createDraftSaver } from './draft-saver.ts'

test('a double click on Reload gives up no text unasked', async () => {
  const moss = { name: 'Moss', kind: 'agent' } as const
  const start = { version: 1, revision: 0, markdown: 'Fares', published: 'Fares', threads: [], author: moss }
  const source = {
    id: 'fares',
    title: 'Fares',
    viewerName: 'Ada',
    canEdit: true,
    start: { ...start, publisher: moss },
    saveDraft: () => Promise.reject(new DocSaveConflict()),
  } as unknown as DocumentSource
  const onReload = vi.fn()
  render(
    <DocumentFrame
      document={{ key: 'fares', source, saver: createDraftSaver({ start: source.start, save: source.saveDraft }) }}
      reloadError={null}
      isReloading={false}
      onReload={onReload}
      onClose={() => {}}
      onGuard={() => {}}
      onOpenLink={() => {}}
    />,
  )
  await userEvent.click(page.getByRole('paragraph').getByText('Fares'))
  await userEvent.keyboard(' and fees')
  await userEvent.dblClick(page.getByRole('button', { name: 'Reload' }))
  await expect.element(page.getByText('Reload without saving?')).toBeVisible()
  expect(onReload).not.toHaveBeenCalled()
  await userEvent.click(page.getByRole('button', { name: 'Discard' }))
  expect(onReload).toHaveBeenCalledOnce()
})
