import type { JsonObject } from '#shared/checks.ts'
import { anything, filledText, listOf, number, object, recordOf, text } from '#shared/readers.ts'
import { listedRecord } from '../record-readers.ts'
import type { CursorPage, ListedRecord } from '../records.ts'
import type { ApiRequest, OrganizationCall, PageCall } from '../request.ts'

export interface DocumentPage {
  readonly organization: { readonly slug: string }
  readonly preview: { readonly kind: string; readonly [member: string]: unknown }
  readonly artefact: { readonly id: string; readonly [member: string]: unknown }
  readonly selected_path?: string | null
  readonly [member: string]: unknown
}

interface SavedDraft {
  readonly version: number
  readonly revision: unknown
}

type DocumentCall = OrganizationCall & { readonly reference: string }
type AnchorCall = DocumentCall & { readonly anchor: string }

const documentList = recordOf<CursorPage & { readonly artefacts: readonly ListedRecord[] }>(
  { artefacts: listOf(listedRecord) },
  { pagination: recordOf<NonNullable<CursorPage['pagination']>>({}, { next: text }) },
)
const documentPage = recordOf<DocumentPage>(
  {
    organization: recordOf<DocumentPage['organization']>({ slug: text }, {}),
    preview: recordOf<DocumentPage['preview']>({ kind: text }, {}),
    artefact: recordOf<DocumentPage['artefact']>({ id: filledText }, {}),
  },
  { selected_path: text },
)
const savedDraft = recordOf<SavedDraft>({ version: number, revision: anything }, {})
const threadAnswer = recordOf<{ readonly thread: JsonObject }>({ thread: object }, {})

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
    }: DocumentCall & { readonly body: { readonly content: string; readonly revision: unknown } }) =>
      request('PUT /artefacts/{reference}/draft', call, savedDraft, { body }),

    createThread: async ({ body, ...call }: DocumentCall & { readonly body: JsonObject }) =>
      (await request(`POST ${threadsPath}`, call, threadAnswer, { body })).thread,

    reply: async ({ body, ...call }: AnchorCall & { readonly body: string }) =>
      (await request(`POST ${threadsPath}/{anchor}/comments`, call, threadAnswer, { body: { body } })).thread,

    setResolved: async ({ resolved, ...call }: AnchorCall & { readonly resolved: boolean }) =>
      (await request(`PATCH ${threadsPath}/{anchor}`, call, threadAnswer, { body: { resolved } })).thread,
  }
}
