import { expect, test, vi } from 'vitest'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { DocumentPage } from '#ui/state/api/clients/documents.ts'
import { documentSource } from './document-source.ts'

test('what a person left unsaved is not saved by the next one', async () => {
  const saveDraft = vi.fn<ApiClient['documents']['saveDraft']>(async () => ({ version: 1, revision: 1 }))
  const page = { artefact: { id: 'storm' }, preview: {}, comment_threads: [] } as unknown as DocumentPage
  let isViewerSignedIn = false
  const source = documentSource({
    documents: { saveDraft } as unknown as ApiClient['documents'],
    organizationId: 'org',
    page,
    viewer: { id: 'ada', name: 'Ada' },
    isViewerSignedIn: () => isViewerSignedIn,
  })
  await expect(source.saveDraft('Mine', 0)).rejects.toThrow('Sign in as Ada')
  expect(saveDraft).not.toHaveBeenCalled()
  isViewerSignedIn = true
  await source.saveDraft('Mine', 0)
  expect(saveDraft).toHaveBeenCalledOnce()
})
