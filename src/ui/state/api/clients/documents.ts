import { filledText, flag, listOf, number, oneOf, orEmpty, or, type Reader, recordOf, text } from '#shared/readers.ts'
import type { CursorPage } from '../records.ts'
import type { ApiRequest, OrganizationCall, PageCall } from '../request.ts'

export interface ListedDocument {
  readonly id: string
  readonly slug?: string
  readonly title?: string
  readonly version?: number
}

export interface DocumentComment {
  readonly id: string
  readonly author: string
  readonly author_kind: 'agent' | 'person'
  readonly body: string
  readonly created_at: string
}

export interface DocumentThread {
  /** Also the anchor in the text. */
  readonly id: string
  readonly quote: string
  readonly resolved: boolean
  readonly comments: readonly DocumentComment[]
}

export interface DocumentPage {
  readonly organization: { readonly slug: string }
  readonly preview: { readonly kind: string; readonly content?: string }
  readonly artefact: ListedDocument & {
    readonly source?: string
    readonly publisher?: { readonly name?: string }
  }
  /** What was written since the version was published. */
  readonly draft?: { readonly content?: string; readonly revision?: number; readonly updated_by?: string }
  readonly permissions?: { readonly edit_content?: boolean }
  readonly comment_threads: readonly DocumentThread[]
  readonly selected_path?: string | null
}

interface SavedDraft {
  readonly version: number
  readonly revision: number
}

type DocumentCall = OrganizationCall & { readonly reference: string }
type AnchorCall = DocumentCall & { readonly anchor: string }

const listed = { slug: filledText, title: text, version: number }
const anyListed = recordOf<Partial<ListedDocument>>({}, { id: filledText, ...listed })
/** Its slug names it as well as its id does. */
const listedDocument: Reader<ListedDocument> = (value) => {
  const document = anyListed(value)
  const id = document?.id ?? document?.slug
  return id === undefined ? undefined : { ...document, id }
}
const documentList = recordOf<CursorPage & { readonly artefacts: readonly ListedDocument[] }>(
  { artefacts: listOf(listedDocument) },
  { pagination: recordOf<NonNullable<CursorPage['pagination']>>({}, { next: text }) },
)
const documentThread = recordOf<DocumentThread>(
  {
    id: filledText,
    quote: or(text, ''),
    resolved: or(flag, false),
    comments: orEmpty(
      recordOf<DocumentComment>(
        {
          id: filledText,
          author: or(text, ''),
          author_kind: or(oneOf('agent', 'person'), 'person'),
          body: or(text, ''),
          created_at: or(text, ''),
        },
        {},
      ),
    ),
  },
  {},
)
const documentPage = recordOf<DocumentPage>(
  {
    organization: recordOf<DocumentPage['organization']>({ slug: text }, {}),
    preview: recordOf<DocumentPage['preview']>({ kind: text }, { content: text }),
    artefact: recordOf<DocumentPage['artefact']>(
      { id: filledText },
      { ...listed, source: text, publisher: recordOf<{ readonly name?: string }>({}, { name: filledText }) },
    ),
    comment_threads: orEmpty(documentThread),
  },
  {
    draft: recordOf<NonNullable<DocumentPage['draft']>>(
      {},
      { content: text, revision: number, updated_by: filledText },
    ),
    permissions: recordOf<NonNullable<DocumentPage['permissions']>>({}, { edit_content: flag }),
    selected_path: text,
  },
)
const savedDraft = recordOf<SavedDraft>({ version: number, revision: number }, {})
const threadAnswer = recordOf<{ readonly thread: DocumentThread }>({ thread: documentThread }, {})

export function createDocumentsApi(request: ApiRequest) {
  const threadsPath = '/artefacts/{reference}/comment_threads'

  return {
    async list({
      cursor,
      createdByAgent,
      ...call
    }: OrganizationCall & PageCall & { readonly createdByAgent?: string }) {
      const page = await request('GET /artefacts', call, documentList, {
        query: { editable: true, limit: 50, cursor, created_by_agent: createdByAgent },
      })
      return { documents: page.artefacts, next: page.pagination?.next ?? null }
    },

    page: ({ version, file, ...call }: DocumentCall & { readonly version?: number; readonly file?: string }) =>
      request('GET /artefacts/{reference}/page', call, documentPage, { query: { version, file } }),

    saveDraft: ({
      body,
      ...call
    }: DocumentCall & { readonly body: { readonly content: string; readonly revision: number } }) =>
      request('PUT /artefacts/{reference}/draft', call, savedDraft, { body }),

    createThread: async ({
      body,
      ...call
    }: DocumentCall & { readonly body: { readonly anchor: string; readonly quote: string; readonly body: string } }) =>
      (await request(`POST ${threadsPath}`, call, threadAnswer, { body })).thread,

    reply: async ({ body, ...call }: AnchorCall & { readonly body: string }) =>
      (await request(`POST ${threadsPath}/{anchor}/comments`, call, threadAnswer, { body: { body } })).thread,

    setResolved: async ({ resolved, ...call }: AnchorCall & { readonly resolved: boolean }) =>
      (await request(`PATCH ${threadsPath}/{anchor}`, call, threadAnswer, { body: { resolved } })).thread,
  }
}
