import { isConflict } from '#shared/api-error.ts'
import type { KeptValues } from '#ui/base/common/kept-state.ts'
import type { ApiClient } from '#ui/state/api/api-client.ts'
import type { DocumentPage, DocumentThread } from '#ui/state/api/clients/documents.ts'
import type { CommentThread } from '../editor/threads.ts'

/** Somebody else has saved since. */
export class DocSaveConflict extends Error {
  override readonly name = 'DocSaveConflict'
  constructor(options?: ErrorOptions) {
    super('Someone else edited this document.', options)
  }
}

export interface DocumentAuthor {
  readonly name: string
  readonly kind: 'agent' | 'person'
}

export interface DocumentVersion {
  readonly version: number
  readonly revision: number
  readonly markdown: string
  /** What was published as this version, without anybody's draft. */
  readonly published: string
  readonly threads: readonly CommentThread[]
  readonly author: DocumentAuthor
  readonly publisher: DocumentAuthor
}

export type SavedVersion = Pick<DocumentVersion, 'version' | 'revision'>

export interface DocumentSource {
  /** The same for every page of one document that this person opens. */
  readonly id: string
  readonly title: string
  /** The name that the person's suggestions carry. */
  readonly viewerName: string
  readonly start: DocumentVersion
  readonly canEdit: boolean
  /** Outlives the window: text that is not saved, and comments that were begun. */
  readonly kept?: KeptValues | undefined
  saveDraft(content: string, revision: number): Promise<SavedVersion>
  createThread(thread: { readonly id: string; readonly quote: string; readonly body: string }): Promise<CommentThread>
  reply(threadId: string, body: string): Promise<CommentThread>
  setResolved(threadId: string, resolved: boolean): Promise<CommentThread>
  /** The page as it is now. */
  reload(signal: AbortSignal): Promise<DocumentSource>
  /** Only where the person may edit. */
  latest?: (signal: AbortSignal) => Promise<DocumentVersion>
}

const someone = 'Someone'

const threadOf = ({ comments, ...thread }: DocumentThread): CommentThread => ({
  ...thread,
  comments: comments.map(({ author_kind: authorKind, created_at: createdAt, ...comment }) => ({
    ...comment,
    authorKind,
    createdAt,
  })),
})

function versionOf({ artefact, draft, preview, comment_threads: threads }: DocumentPage, agentName: string) {
  const published = preview.content ?? ''
  const isByAgent = artefact.source === 'agent' || artefact.source === 'automation'
  const publisher: DocumentAuthor = isByAgent
    ? { name: agentName, kind: 'agent' }
    : { name: artefact.publisher?.name ?? someone, kind: 'person' }
  const version: DocumentVersion = {
    version: artefact.version ?? 0,
    revision: draft?.revision ?? 0,
    markdown: draft?.content ?? published,
    published,
    threads: threads.map(threadOf),
    author: draft?.content === undefined ? publisher : { name: draft.updated_by ?? someone, kind: 'person' },
    publisher,
  }
  return version
}

export interface DocumentSourceOptions {
  readonly documents: ApiClient['documents']
  readonly organizationId: string
  readonly page: DocumentPage
  readonly viewer: { readonly id: string; readonly name: string }
  readonly isViewerSignedIn: () => boolean
  readonly agentName?: string
  readonly kept?: KeptValues | undefined
}

/** Binds one page to the service. */
export function documentSource(options: DocumentSourceOptions): DocumentSource {
  const { documents, organizationId, page, viewer, agentName = 'Agent' } = options
  const { artefact, permissions } = page
  const call = { organizationId, reference: artefact.slug ?? artefact.id }
  const canEdit = permissions?.edit_content === true
  return {
    id: JSON.stringify([viewer.id, organizationId, artefact.id, canEdit || artefact.version]),
    title: artefact.title?.trim() || 'Untitled',
    viewerName: viewer.name,
    start: versionOf(page, agentName),
    canEdit,
    // An older version would take it away from the latest one.
    kept: canEdit ? options.kept : undefined,
    async saveDraft(content, revision) {
      // What could not be saved outlives the sign-in, and would be saved as the next person's.
      if (!options.isViewerSignedIn()) throw new Error(`Sign in as ${viewer.name} to save this.`)
      try {
        return await documents.saveDraft({ ...call, body: { content, revision } })
      } catch (error) {
        throw isConflict(error) ? new DocSaveConflict({ cause: error }) : error
      }
    },
    createThread: async ({ id, quote, body }) =>
      threadOf(await documents.createThread({ ...call, body: { anchor: id, quote, body } })),
    reply: async (anchor, body) => threadOf(await documents.reply({ ...call, anchor, body })),
    setResolved: async (anchor, resolved) => threadOf(await documents.setResolved({ ...call, anchor, resolved })),
    reload: async (signal) => documentSource({ ...options, page: await documents.page({ ...call, signal }) }),
    ...(canEdit && {
      latest: async (signal: AbortSignal) => versionOf(await documents.page({ ...call, signal }), agentName),
    }),
  }
}
